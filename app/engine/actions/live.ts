/** What is played now, heard under a drag, or recorded. Nothing here changes the project but the drain. */
import { ENUM_PARAM_TABLES, GLOBAL_PARAM_IDS, ownValue, PARAM_IDS, type ParamValue } from '../../../vocabulary';
import { asSent } from '../answers';
import {
  type Arg,
  args,
  bool,
  flag,
  flagArg,
  int,
  intArg,
  kitArg,
  num,
  numArg,
  optional,
  pad,
  padArg,
  patternOrNone,
  sample,
  sampleArg,
} from '../arguments';
import { type Actions, ask, fire, misuse, none, shown } from '../call';

type NameOrId = string | number;

/**
 * Takes a name or an id. A number is checked only for being an integer, not for standing in
 * `table`, so the caller answers for its meaning.
 */
export function _paramId(action: string, table: Readonly<Record<string, number>>, nameOrId: NameOrId): number {
  if (typeof nameOrId === 'number') return intArg(action, 'param id', nameOrId);
  // The type check repeats what the signature says because a caller may break it at run time;
  // anything but a string becomes undefined and is refused below.
  const id = typeof nameOrId === 'string' ? ownValue(table, nameOrId) : undefined;
  // Compares with undefined, so a param whose id is 0 is accepted.
  if (id === undefined) throw misuse(action, `${shown(nameOrId)} is not a param`);
  return id;
}

/** A parameter given by its id has no choices to name: its value must be a number. */
export function _paramValue(action: string, nameOrId: NameOrId, value: ParamValue): number {
  // The order of the tests matters: booleans become 1 or 0 first, then whatever is not a string
  // must pass as a number, and only strings are left for the table of choices.
  if (typeof value === 'boolean') return value ? 1 : 0;
  if (typeof value !== 'string') return numArg(action, shown(nameOrId), value);
  // Choices are found by the param's name. A string value given with a numeric id therefore has no
  // table and throws, even if the same word is valid under the name.
  const choices = typeof nameOrId === 'string' ? ownValue(ENUM_PARAM_TABLES, nameOrId) : undefined;
  const id = choices && ownValue<Readonly<Record<string, number>>>(choices, value);
  if (id === undefined) throw misuse(action, `${shown(value)} is no value of ${shown(nameOrId)}`);
  return id;
}

/**
 * An explicit length must be an integer of 0 or more: 0 passes, and -1 throws. `allNotesOff` uses
 * -1 as its own default for a length left out, so a caller leaves the argument off and does not
 * pass -1.
 */
const fade: Arg<number, number> = (action, v) => {
  if (intArg(action, 'releaseSamples', v) < 0) throw misuse(action, `releaseSamples ${v} is negative`);
  return v;
};

/**
 * Checks arguments by position, so the order within each `args` list is the order callers must
 * keep. The `setPad...` actions and `setParamTouch` accept a param by name or id out of PARAM_IDS,
 * `previewKitFxParam` out of GLOBAL_PARAM_IDS, while the `recordParam...` actions take the integer
 * id alone. Where a note or step is left out, -1 goes in its place; a missing `gesture` stays
 * undefined. `drainRecordedEdits` is the one entry built with `ask`, and so the one typed to give
 * an answer.
 */
export const liveActions = {
  trigger: fire(
    args(
      int('deck'),
      pad,
      sample('atSample'),
      sample('gateOffAt'),
      num('velocity'),
      optional(int('noteNum'), -1),
      optional(bool('portamento'), false),
      optional(int('portaFromNote'), -1),
      patternOrNone,
      optional(int('auditionStep'), -1),
    ),
  ),
  noteOff: fire(args(int('deck'), pad, sample('atSample'), optional(int('noteNum'), -1))),
  allNotesOff: fire(args(int('deck'), optional(fade, -1))),
  clearMasterFx: fire(args(int('deck'))),
  lfoTrigger: fire(args(int('deck'), pad)),
  setKbHold: fire(args(flag('on'))),
  releaseKbLatched: fire(none),
  setNoteVelocity: fire(args(num('velocity'))),

  setPadParamAt: fire(
    (action, deck: number, track: string, nameOrId: NameOrId, value: ParamValue, atSample: number) => [
      intArg(action, 'deck', deck),
      padArg(track),
      _paramId(action, PARAM_IDS, nameOrId),
      _paramValue(action, nameOrId, value),
      sampleArg(action, 'atSample', atSample),
    ],
  ),
  setPadParamRamp: fire(
    (action, deck: number, track: string, nameOrId: NameOrId, value: ParamValue, rampSamples: number) => [
      intArg(action, 'deck', deck),
      padArg(track),
      _paramId(action, PARAM_IDS, nameOrId),
      _paramValue(action, nameOrId, value),
      intArg(action, 'rampSamples', rampSamples),
    ],
  ),
  setParamTouch: fire((action, deck: number, track: string, nameOrId: NameOrId, on: boolean) => [
    intArg(action, 'deck', deck),
    padArg(track),
    _paramId(action, PARAM_IDS, nameOrId),
    flagArg(action, 'on', on),
  ]),
  previewKitFxParam: fire((action, kitId: string, nameOrId: NameOrId, value: ParamValue) => [
    kitArg(kitId),
    _paramId(action, GLOBAL_PARAM_IDS, nameOrId),
    _paramValue(action, nameOrId, value),
  ]),

  recordNoteOn: fire(args(pad, int('noteNum'), num('velocity'), num('lateMs'))),
  recordNoteOff: fire(args(pad, int('noteNum'))),
  setRecordConfig: fire(args(bool('quantize'), int('latencySamples'), bool('overdub'))),
  setMetronomeConfig: fire(args(bool('enabled'), bool('leading'), num('level'), bool('accent'))),
  recordParamPoint: fire(args(pad, int('param'), num('value'), optional(int('gesture'), undefined))),
  recordParamEnd: fire(args(pad, int('param'))),
  recordEndAll: fire(none),
  drainRecordedEdits: ask(asSent<number>, none),
} satisfies Actions;
