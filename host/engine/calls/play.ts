/**
 * Playing, transport and recording: nearly everything goes straight on to the audio thread, in the order received. What
 * it answers comes from the newest frame, never from asking.
 */
import { idToWire } from '../../../vocabulary';
import type { Command, CommandName } from '../../sound/transport/commands';
import type { Road } from '../../sound/transport/road';
import { type Answering, answering } from '../door';
import { idOf, idOrNone, numberOf } from '../fault';

type Kind = 'kit' | 'pad' | 'pat' | 'row';
/** Which arguments of a command are ids, and whether "" may stand there. */
type Ids = readonly (readonly [place: number, kind: Kind, mayBeNone?: boolean])[];

/** Said by the engine itself. */
type OwnCommand =
  'transportFence' | 'setOutputLatency' | 'setMidiOut' | 'recordController' | `outside${string}` | `master${string}`;

type Forwarded = Exclude<CommandName, OwnCommand>;

const FORWARDED: { readonly [N in Forwarded]: Ids } = {
  transportPlay: [],
  transportStop: [],
  transportStopToTop: [],
  transportQueuePattern: [[0, 'pat', true]],
  transportSetSongPointer: [[0, 'row', true]],
  transportLeaveSongMode: [],
  handoverToKit: [[0, 'kit']],
  trigger: [
    [1, 'pad'],
    [8, 'pat', true],
  ],
  noteOff: [[1, 'pad']],
  allNotesOff: [],
  lfoTrigger: [[1, 'pad']],
  setKbHold: [],
  releaseKbLatched: [],
  auditionVoice: [[0, 'pad']],
  clearMasterFx: [],
  setPadParamAt: [[1, 'pad']],
  setPadParamRamp: [[1, 'pad']],
  setParamTouch: [[1, 'pad']],
  previewKitFxParam: [[0, 'kit']],
  setUiSelection: [[0, 'pad', true]],
  setRecordConfig: [],
  setMetronomeConfig: [],
  recordNoteOn: [[0, 'pad']],
  recordNoteOff: [[0, 'pad']],
  recordParamPoint: [[0, 'pad']],
  recordParamEnd: [[0, 'pad']],
  recordEndAll: [],
};

function forwarded(road: Road, name: CommandName, ids: Ids) {
  return (...args: unknown[]): void => {
    for (const [place, kind, mayBeNone] of ids) (mayBeNone ? idOrNone : idOf)(kind, args[place]);
    road.send(...([name, ...args] as unknown as Command));
  };
}

/** `takeIn` moves what was recorded into the store and tells whether that changed it. */
export function playActions(road: Road, takeIn: () => boolean) {
  const commands = Object.entries(FORWARDED).map(([name, ids]) => [name, forwarded(road, name as Forwarded, ids)]);
  const actions: Answering<Forwarded> = Object.fromEntries(commands);
  const { setRecordConfig, setMetronomeConfig } = actions;
  return answering({
    ...actions,
    setRecordConfig: (quantize: boolean, latency: number, overdub: boolean) =>
      setRecordConfig(quantize, numberOf(latency, 0), overdub),
    setMetronomeConfig: (enabled: boolean, leading: boolean, level: number, accent: boolean) =>
      setMetronomeConfig(enabled, leading, numberOf(level, 0, 1), accent),
    transportPlayhead: () => road.heard(),
    transportFence: () => road.send('transportFence'),
    drainRecordedEdits: () => (takeIn() ? 1 : 0),
    padPeak: (track: string) => road.takePeak(idToWire(idOf('pad', track))),
    masterPeak: () => road.takePeak(0),
    setLfoQuality: (quality: number) => road.setQuality(quality >= 0 && quality <= 3 ? quality : 2),
  });
}
