/** Edits of the song: its rows and the patterns and tracks that they play. */
import type { Project, RowId, SongRow, TrackId } from '../../../../vocabulary';
import type { Edit } from '../reader';
import { heldTo } from '../reader';
import { BPM, MAX_BEATS, MIN_BEATS, rowRecord } from '../records';
import { headOf, moved, placeBefore, present, refuse, withFields, withItem } from '../tree';
import { showing, songView } from './operation';

/**
 * Gives the very object that stands in the song. `withRow` and `removeSongEntry` find it by
 * identity, so a copy, or a row from another state of the project, would not do.
 */
function rowOf(project: Project, edit: Edit<{ row: RowId }>): SongRow {
  const id = edit.id('row', 'row');
  return present(project.song.find((row) => row.id === id));
}

/**
 * The row is built anew through `rowRecord` from its old fields and the changes, and takes the
 * place of the old one at the same index.
 */
function withRow(project: Project, row: SongRow, changes: Partial<SongRow>): Project {
  const song = withItem(project.song, project.song.indexOf(row), rowRecord({ ...row, ...changes }));
  return withFields(project, { song });
}

/** The tracks that the row can play, in the order of their kit. */
function tracksOf(project: Project, row: SongRow): readonly TrackId[] {
  return project.kits[headOf(project, row.pattern).kitId].order;
}

/** What the row mutes of other kits stays, for when it gets one of their patterns again. */
function withMutes(project: Project, row: SongRow, isMuted: (track: TrackId) => boolean): Project {
  // Mutes are split by whether the row's present kit has the track. With tracks a, b, c and x, b
  // muted, a test that is true for a alone gives x, a: x is foreign and stays in front, b is
  // dropped, a comes in.
  const tracks = tracksOf(project, row);
  const others = (row.disabled ?? []).filter((track) => !tracks.includes(track));
  return withRow(project, row, { disabled: [...others, ...tracks.filter(isMuted)] });
}

/** Null is the field's blank: the pattern's own value, or none. */
function numberOrNull(edit: Edit<{ value: unknown }>): number | null {
  // No limits here, because each field brings its own in `setSongEntryField`.
  return edit.value('value') === null ? null : edit.number('value', -Infinity, Infinity);
}

export const songEdits = showing(songView, {
  insertSongEntry(project, edit, { ids }) {
    const before = edit.idOrNull('row', 'before');
    const cloneFrom = edit.optionalId('row', 'cloneFrom');
    // The source is looked up before an id is minted. The copy goes where `before` says, which
    // need not be near its source.
    const source = cloneFrom && present(project.song.find((row) => row.id === cloneFrom));
    const id = ids.mint('row');
    const row: SongRow = source
      ? { ...source, id }
      : { id, pattern: project.patterns[0].id, repeats: 1, beats: null, bpm: null };
    return { ...project, song: project.song.toSpliced(placeBefore(project.song, before), 0, row) };
  },

  removeSongEntry(project, edit) {
    const gone = rowOf(project, edit);
    return { ...project, song: project.song.filter((row) => row !== gone) };
  },

  moveSongEntry(project, edit) {
    return withFields(project, { song: moved(project.song, edit.id('row', 'row'), edit.idOrNull('row', 'before')) });
  },

  // The mutes are left alone here, even when the new pattern is on another kit.
  setSongEntryPattern(project, edit) {
    const row = rowOf(project, edit);
    return withRow(project, row, { pattern: headOf(project, edit.id('pat', 'pattern')).id });
  },

  setSongEntryField(project, edit) {
    const row = rowOf(project, edit);
    const value = numberOrNull(edit);
    // One function for each field, so that just the chosen one runs, and the keys serve as the
    // list of permitted names. A null means 1 for repeats, and 0 for offset and transpose; for
    // beats and bpm it stays null.
    const changes = {
      repeats: () => ({ repeats: heldTo(value ?? 1, 1, 999, true) }),
      // Zero and below count as blank too, while a tiny positive length is raised to `MIN_BEATS`.
      beats: () => ({ beats: value === null || value <= 0 ? null : heldTo(value, MIN_BEATS, MAX_BEATS) }),
      offset: () => ({ offset: heldTo(value ?? 0, 0, Number.MAX_VALUE) }),
      bpm: () => ({ bpm: value === null ? null : heldTo(value, BPM.min, BPM.max) }),
      transpose: () => ({ transpose: heldTo(value ?? 0, -12, 12, true) }),
    };
    const field = edit.choice('field', Object.keys(changes) as (keyof typeof changes)[]);
    return withRow(project, row, changes[field]());
  },

  setSongEntryTrack(project, edit) {
    const row = rowOf(project, edit);
    const on = edit.flag('on');
    const { pad } = edit;
    // A track of another kit is refused here, as `withMutes` asks its test about the row's own
    // tracks and would pass over it without a word.
    if (!tracksOf(project, row).includes(pad)) refuse();
    // The list holds what is silent, so `on` is turned round for the one track and the rest repeat
    // what the row already says.
    return withMutes(project, row, (track) => (track === pad ? !on : Boolean(row.disabled?.includes(track))));
  },

  setSongEntryAllTracks(project, edit) {
    const row = rowOf(project, edit);
    const on = edit.flag('on');
    return withMutes(project, row, () => !on);
  },
});
