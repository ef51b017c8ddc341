/** Pictures of a track's sound, and its level. */
import type { KitId, Pad, Project, TrackId } from '../../../vocabulary';
import { adsrShape } from '../../sound/pictures';
import { floatsToB64 } from '../base64';
import { answering, asJson } from '../door';
import { idOf, numberOf } from '../fault';
import type { RenderLink } from '../render_link';
import type { ProjectStore } from '../store/store';

/**
 * Used for measuring the level, where the caller names no rate; the pictures bring their own.
 */
const RATE = 48000;
const TEMPO = 120;

/** As much of the project as one track's sound needs: in its kit the neighbours only hold their places. */
function around(project: Project, track: TrackId): Project {
  // Kits that do not contain the track are left out altogether.
  const kits: { [kit: KitId]: Project['kits'][KitId] } = {};
  for (const [kit, branch] of Object.entries(project.kits) as [KitId, Project['kits'][KitId]][]) {
    if (!Object.hasOwn(branch.pads, track)) continue;
    // With the order pad1, pad2, pad3 and the track pad2, pad1 and pad3 shrink to an id with empty
    // params while pad2 keeps its pad. `order` is untouched, so each track keeps its position.
    const places = branch.order.map((id): [TrackId, Pad] => [id, id === track ? branch.pads[id] : { id, params: {} }]);
    kits[kit] = { ...branch, pads: Object.fromEntries(places), ccMap: {} };
  }
  // The spreads build new objects, so the store's project is not altered by the emptying.
  return { ...project, kits, patterns: [], cells: {}, lanes: {}, song: [] };
}

export function pictureActions(store: ProjectStore, renders: RenderLink) {
  // Gathers what each render job needs. around() empties the patterns, so the tempo of the pattern
  // under the cursor has to travel separately; without such a pattern it is 120.
  const voice = (id: string, rate: number) => {
    const track = idOf('pad', id);
    const { project } = store.asked;
    const shown = project.patterns.find((pattern) => pattern.id === project.cursor.currentSongPattern);
    return { project: around(project, track), track, rate: numberOf(rate, 8000, 192000), tempo: shown?.bpm ?? TEMPO };
  };
  // Makes one action per job, as both take the same arguments. The project is read before the
  // first await, so edits made during the render do not reach the picture.
  const picture =
    (job: 'previewRender' | 'previewOscs') => async (rate: number, track: string, note: number, velocity: number) => {
      const asked = { ...voice(track, rate), note: numberOf(note, -1, 127), velocity: numberOf(velocity, 0, 1) };
      return floatsToB64(await renders.ask(job, asked));
    };
  return answering({
    previewRender: picture('previewRender'),
    previewOscs: picture('previewOscs'),
    measureVoiceLevel: async (track: string) => asJson(await renders.ask('measureVoiceLevel', voice(track, RATE))),
    // Calculated right here from its five numbers, with neither the project nor the render link
    // involved.
    adsrShape: (attack: number, decay: number, sustain: number, release: number, curve: number) =>
      floatsToB64(adsrShape(attack, decay, sustain, release, curve)),
  });
}
