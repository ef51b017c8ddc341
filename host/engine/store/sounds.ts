/** Which sounds a project lists: those its oscillators ever named, each once. */
import type { Pad, ParamMap, Project, SoundRef, StepList } from '../../../vocabulary';

function soundsOf(params: ParamMap): SoundRef[] {
  return [1, 2, 3, 4].flatMap((osc) => {
    const hash = params[`osc${osc}Sample`];
    return typeof hash === 'string' && hash ? [{ hash, name: String(params[`osc${osc}SampleName`] ?? '') }] : [];
  });
}

export function soundsOfPad(pad: Pad): SoundRef[] {
  return soundsOf(pad.params);
}

export function soundsOfSteps(steps: StepList): SoundRef[] {
  return steps.flatMap((step) => (step?.voiceOverride ? soundsOf(step.voiceOverride.voice.params) : []));
}

/** What comes from another project brings sounds that this one does not list yet. */
export function withSounds(project: Project, sounds: readonly SoundRef[]): Project {
  const listed = new Set(project.samples.map(({ hash }) => hash));
  const added = sounds.filter(({ hash }) => !listed.has(hash) && listed.add(hash));
  return added.length ? { ...project, samples: [...project.samples, ...added] } : project;
}

function* soundsPlayed(project: Project): Generator<SoundRef> {
  for (const kit of Object.values(project.kits)) for (const pad of Object.values(kit.pads)) yield* soundsOfPad(pad);
  for (const tracks of Object.values(project.cells))
    for (const steps of Object.values(tracks)) yield* soundsOfSteps(steps);
}

/**
 * The project as a saved file holds it. A sound that nothing plays stays listed while the project is open, since undo
 * may bring its oscillator back.
 */
export function withoutUnplayedSounds(project: Project): Project {
  const played = new Set<string>();
  for (const { hash } of soundsPlayed(project)) played.add(hash);
  const samples = project.samples.filter(({ hash }) => played.has(hash));
  return samples.length < project.samples.length ? { ...project, samples } : project;
}

/** All that a project lists or plays, each once. */
export function soundsIn(project: Project): readonly SoundRef[] {
  return withSounds(project, [...soundsPlayed(project)]).samples;
}

/** All that a part of another project brings along. */
export function withSoundsOf(project: Project, part: Project): Project {
  return withSounds(project, soundsIn(part));
}

/** Without the sounds that came after `listed` and that nothing plays. */
export function withoutNewUnplayed(project: Project, listed: readonly SoundRef[]): Project {
  if (project.samples === listed) return project;
  const played = withoutUnplayedSounds(project).samples;
  const samples = project.samples.filter((sound) => played.includes(sound) || listed.includes(sound));
  return samples.length < project.samples.length ? { ...project, samples } : project;
}
