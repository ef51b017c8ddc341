/** Plays a project as the Play button does, without anybody there, and says how loud it came out. */
import { LOUDNESS_RATE } from '../../host/sound/loudness';
import { Player, RENDER_SEED } from '../../host/sound/player';
import type { Project } from '../../vocabulary';
import { loudness } from './loudness';

const STRETCH = 4096;
/** The coarsest steps of modulators: a level needs no finer ones. */
const QUALITY = 0;

export interface Heard {
  readonly lufs: number;
  readonly peakDb: number;
}

export function listen(project: Project, beats: number): Heard {
  const [{ bpm }] = project.patterns;
  const frames = Math.ceil((beats * 60 * LOUDNESS_RATE) / bpm);
  const left = new Float32Array(frames);
  const right = new Float32Array(frames);
  const player = new Player(LOUDNESS_RATE, RENDER_SEED, QUALITY);
  player.stage(project, 1);
  player.command(1, ['transportPlay', 0, false]);
  for (let at = 0; at < frames; at += STRETCH) {
    const to = Math.min(frames, at + STRETCH);
    player.render(left.subarray(at, to), right.subarray(at, to), to - at);
  }
  const peak = left.reduce((most, x, i) => Math.max(most, Math.abs(x), Math.abs(right[i])), 0);
  return { lufs: loudness(left, right), peakDb: 20 * Math.log10(peak) };
}

/** Each pattern as often as it plays before the next takes over. */
export function listenThrough(project: Project): Heard {
  return listen(
    project,
    project.patterns.reduce((beats, { patternBeats, chainRepeat }) => beats + patternBeats * chainRepeat, 0),
  );
}
