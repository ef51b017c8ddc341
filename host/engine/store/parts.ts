/**
 * What kit, pattern and voice files hold, and how it lands. A part travels as a small project of its own, so that files
 * of every kind are written and read by the one document format.
 */
import {
  type KitId,
  type Pad,
  type PatternHead,
  type PatternId,
  type Project,
  type SoundRef,
  type TrackId,
  UNNAMED_TRACK_PREFIX,
} from '../../../vocabulary';
import { freshPad, pointed, renumbered } from './copy';
import { withPatternMusic, withVoiceOn } from './edits/clipboards';
import { emptyKit } from './edits/kits';
import { newPattern, withCurrent, withPatternAt } from './edits/patterns';
import { newPad, withNewPad } from './edits/tracks';
import type { Ids } from './ids';
import { freeKitName, musicOf, refitted, settledKit, withNewKit } from './kit_fit';
import { emptyStep, overrideRecord, padRecord, stepRecord } from './records';
import { soundsOfPad, withoutUnplayedSounds, withSounds, withSoundsOf } from './sounds';
import {
  headOf,
  homeOf,
  kitNamed,
  NO_PROJECT,
  padOf,
  partOf,
  present,
  refuse,
  withCell,
  withFields,
  withHead,
  withoutKeys,
  withPad,
  withSteps,
} from './tree';

const nowhere = () => '' as const;

export function kitPart(project: Project, kitId: KitId): Project {
  const kit = present(project.kits[kitId]);
  const kitIndex = [{ id: kitId, name: kitNamed(project, kitId) }];
  return withoutUnplayedSounds({ ...NO_PROJECT, samples: project.samples, kitIndex, kits: { [kitId]: kit } });
}

/** The pattern with a copy of its kit, and without the chain that it stood in. */
export function patternPart(project: Project, pattern: PatternId): Project {
  const head = headOf(project, pattern);
  return withoutUnplayedSounds({
    ...kitPart(project, head.kitId),
    samples: project.samples,
    cursor: { ...project.cursor, currentSongPattern: pattern },
    patterns: [{ ...head, chainNext: null }],
    cells: { [pattern]: project.cells[pattern] },
    lanes: { [pattern]: project.lanes[pattern] },
  });
}

/** The track's sound and the name it goes by, and nothing of how the track is played. */
export function voicePart(project: Project, track: TrackId): Project {
  const pad = padOf(project, track);
  const { order } = project.kits[present(homeOf(project, track))];
  const name = pad.voiceName || pad.name || UNNAMED_TRACK_PREFIX + (order.indexOf(track) + 1);
  const params = pointed(withoutKeys(pad.params, ['muted', 'soloed', 'defaultNote', 'midiVelocity']), nowhere);
  const { envs, lfos, modOrder, nextModId } = pad;
  const voice = padRecord({ id: track, params, voiceName: name, envs, lfos, modOrder, nextModId });
  const kit = { ...emptyKit, order: [track], pads: { [track]: voice } };
  return withoutUnplayedSounds({
    ...NO_PROJECT,
    samples: project.samples,
    kitIndex: [{ id: 'kit1', name }],
    kits: { kit1: kit },
  });
}

/** The voice of a part that was read back, under which name it was saved. */
export function voiceIn(part: Project): Pad | undefined {
  const kit = part.kits[part.kitIndex[0].id];
  return kit.pads[kit.order[0]];
}

/** The part's kit, or the one in the project that differs from it in nothing but ids. */
function withKitOf(project: Project, part: Project, ids: Ids): { readonly project: Project; readonly kitId: KitId } {
  const [{ id, name }] = part.kitIndex;
  return settledKit(withSoundsOf(project, part), name, part.kits[id], null, ids);
}

/** The kit of a file comes under the pattern, as a change of kit does. */
export function withKitFrom(project: Project, pattern: PatternId, part: Project, ids: Ids): Project {
  const landed = withKitOf(project, part, ids);
  return refitted(landed.project, pattern, landed.kitId);
}

/** The pattern becomes the file's and keeps its chain; on the file's kit, or place by place on its own. */
export function withPatternFrom(
  project: Project,
  pattern: PatternId,
  part: Project,
  withKit: boolean,
  ids: Ids,
): Project {
  const [source] = part.patterns;
  const { name, bpm, patternBeats, transpose, scale, root } = source;
  const hasKit = withKit && part.kits[source.kitId].order.length > 0;
  const next = hasKit ? withKitFrom(project, pattern, part, ids) : withSoundsOf(project, part);
  const fields: Partial<PatternHead> = { name, bpm, patternBeats, transpose, scale, root };
  return withPatternMusic(withHead(next, pattern, fields), pattern, musicOf(part, source.id), ids);
}

/** A new last track of the kit with the voice: both go by the name that it was picked under. */
export function withVoiceTrack(
  project: Project,
  kitId: KitId,
  track: TrackId,
  name: string,
  voice: Pad,
  ids: Ids,
): Project {
  const added = withNewPad(project, kitId, newPad(track, name, 'drum', 'voice', 'c4'));
  const next = withVoiceOn(added, track, voice, ids);
  return withPad(next, track, padRecord({ ...padOf(next, track), voiceName: name }));
}

/** The whole voice as the step's own sound. A step that had none gets a channel of its own with it. */
export function withProgram(
  project: Project,
  { pattern, track, step: at }: { readonly pattern: PatternId; readonly track: TrackId; readonly step: number },
  voice: Pad,
  ids: Ids,
): Project {
  const { steps, timing } = partOf(project, pattern, track);
  if (!Number.isInteger(at) || at < 0 || at >= timing.steps) refuse();
  const step = steps[at] ?? emptyStep;
  const { pad } = renumbered(voice, ids);
  const voiceOverride = overrideRecord({
    ...(step.voiceOverride ?? { channelLevel: true }),
    enabled: true,
    voice: { params: pointed(pad.params, nowhere), envs: pad.envs, lfos: pad.lfos, modOrder: pad.modOrder },
  });
  const next = withSteps(project, pattern, track, withCell(steps, at, stepRecord({ ...step, voiceOverride })));
  return withSounds(next, soundsOfPad(pad));
}

export interface Opened {
  readonly project: Project;
  readonly pattern: PatternId;
  /** The voice's own new track. */
  readonly track: TrackId | null;
}

/** Opens a file beside everything there is: in a new pattern of its name, which becomes current. */
export function opened(
  project: Project,
  kind: 'kit' | 'pattern' | 'voice',
  name: string,
  part: Project,
  ids: Ids,
): Opened {
  const pattern = ids.mint('pat');
  const onKit = (tree: Project, kitId: KitId) => {
    const head = newPattern(tree, pattern, name, kitId);
    return withCurrent(withPatternAt(tree, head, tree.patterns.length), pattern);
  };
  if (kind === 'voice') {
    const track = ids.mint('pad');
    const voice = renumbered(present(voiceIn(part)), ids).pad;
    const pad = padRecord({ ...freshPad(voice, track, ids, nowhere), name: voice.voiceName });
    const kitId = ids.mint('kit');
    const kit = { ...emptyKit, order: [track], pads: { [track]: pad } };
    const kitName = freeKitName(project, name || 'Kit');
    const next = withNewKit(withSoundsOf(project, part), kitId, kitName, kit, project.kitIndex.length);
    return { project: onKit(next, kitId), pattern, track };
  }
  const landed = withKitOf(project, part, ids);
  const next = onKit(landed.project, landed.kitId);
  if (kind === 'kit') return { project: next, pattern, track: null };
  const filled = withPatternFrom(next, pattern, part, false, ids);
  return { project: withHead(filled, pattern, { name }), pattern, track: null };
}

/** Puts a sound onto an oscillator, and onto the project's list when it is new there. */
export function withPickedSound(
  project: Project,
  track: TrackId,
  osc: 1 | 2 | 3 | 4,
  { hash, name }: SoundRef,
  frame?: number,
): Project {
  const pad = padOf(project, track);
  const framed = frame && pad.params[`osc${osc}Type`] === 'wavetable' ? { [`osc${osc}Frame`]: frame } : null;
  const params = withFields(pad.params, { [`osc${osc}Sample`]: hash, [`osc${osc}SampleName`]: name, ...framed });
  const next = { ...pad, params };
  return withSounds(withPad(project, track, next), soundsOfPad(next));
}
