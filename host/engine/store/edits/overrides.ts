/** Edits of a step's own sound, laid over its track's. The view sends one value; all the rest is the store's copy. */
import type { AtCell, AtTrack, ParamMap, Project, Step, VoiceOverride } from '../../../../vocabulary';
import { readOverride } from '../read_mods';
import type { Edit } from '../reader';
import { Reader, strict } from '../reader';
import { emptyStep, overrideRecord } from '../records';
import { homeOf, padOf, present, refuse, withFields, withKey } from '../tree';
import { isOn, isVoiceParam, onNote, played, storedParam } from '../voice_params';
import { cellOf, withStep } from './cells';
import { showing, stepsView } from './operation';

/** A controller of a MIDI track: "74" is a plain one. */
const CONTROL_KEY = /^(\d{1,3}|(cchr|nrpn|rpn):\d{1,5}|pb)$/;

const newOverride: VoiceOverride = { enabled: true, voice: { params: {} } };

/** The step with its override changed; one that was never there begins switched on. */
export function withOverride(
  project: Project,
  edit: Edit<AtCell>,
  change: (override: VoiceOverride, step: Step | null) => VoiceOverride,
): Project {
  const { at, step } = cellOf(project, edit);
  const override = change(step?.voiceOverride ?? newOverride, step);
  return withStep(project, edit, at, { ...emptyStep, ...step, voiceOverride: overrideRecord(override) });
}

function withOverrideParams(override: VoiceOverride, params: ParamMap): VoiceOverride {
  return { ...override, voice: { ...override.voice, params } };
}

/** Values stay as they were sent, in whatever form; only what could never be played is refused. */
function checkParam(project: Project, edit: Edit<AtTrack>, name: string, value: unknown): void {
  const { pads } = project.kits[present(homeOf(project, edit.pad))];
  if (isVoiceParam(name)) {
    present(storedParam(name, value, (id) => Object.hasOwn(pads, id)));
  } else if (!CONTROL_KEY.test(name) || played(pads[edit.pad].params, 'padType') !== 'midi') {
    refuse();
  } else if (typeof value === 'boolean' || !Number.isFinite(Number(value)) || value === null || value === '') {
    refuse();
  }
}

export const overrideEdits = showing(stepsView, {
  setStepOverrideParam(project, edit) {
    const name = edit.text('name');
    const value = edit.value('value');
    checkParam(project, edit, name, value);
    const track = padOf(project, edit.pad).params;
    return withOverride(project, edit, (override) => {
      let params = withKey<ParamMap, string>(override.voice.params, name, value as ParamMap[string]);
      const freq = name === 'filterFreqNote' ? 'filterFreq' : name === 'filter2FreqNote' ? 'filter2Freq' : null;
      if (freq && isOn(value)) {
        const hz = Number(played({ ...track, ...params }, freq));
        params = withKey<ParamMap, string>(params, freq, onNote(hz, project.info.baseTuning));
      }
      return withOverrideParams(override, params);
    });
  },

  clearStepOverrideParam(project, edit) {
    const name = edit.text('name');
    const { step } = cellOf(project, edit);
    if (!step?.voiceOverride) return project;
    return withOverride(project, edit, (override) =>
      withOverrideParams(override, withKey(override.voice.params, name, undefined)),
    );
  },

  setStepOverrideEnabled(project, edit) {
    const enabled = edit.flag('enabled');
    const { step } = cellOf(project, edit);
    if (!enabled && !step?.voiceOverride) return project;
    return withOverride(project, edit, (override) => withFields(override, { enabled }));
  },

  setStepOverrideChannelLevel(project, edit) {
    const channelLevel = edit.flag('channelLevel');
    const { step } = cellOf(project, edit);
    if (!channelLevel && !step?.voiceOverride) return project;
    return withOverride(project, edit, (override) => ({ ...override, channelLevel }));
  },

  setStepVoiceOverride(project, edit, { ids }) {
    const override = readOverride(new Reader(edit.record('voiceOverride'), strict), ids, (name, value) => {
      checkParam(project, edit, name, value);
      return value as ParamMap[string];
    });
    return withOverride(project, edit, () => override);
  },

  setStepOverrideSuppress(project, edit) {
    const list = edit.flag('isEnv') ? 'suppressEnvTargets' : 'suppressLfoTargets';
    const target = edit.text('target') || refuse();
    const on = edit.flag('on');
    if (!cellOf(project, edit).step?.voiceOverride) refuse();
    return withOverride(project, edit, (override) => {
      const targets = (override[list] ?? []).filter((one) => one !== target);
      const there = targets.length < (override[list]?.length ?? 0);
      if (on && there) return override;
      return { ...override, [list]: on ? [...targets, target] : targets };
    });
  },
});
