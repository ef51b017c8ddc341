/**
 * The project as JSON text, for views and documents. The text of each record is kept by the record's identity: one
 * knob in a kit of sixty-four tracks costs one track's text, and so does a save after it.
 */
import {
  type Kit,
  type Lane,
  type Pad,
  type PatternHead,
  PROJECT_SCHEMA_VERSION,
  type Project,
  type StepList,
  type TrackId,
  type TrackTiming,
} from '../../../vocabulary';
import type { Counters } from './ids';
import { kitRecord } from './tree';

const texts = new WeakMap<object, string>();

function kept(record: object, write: () => string): string {
  let text = texts.get(record);
  if (text === undefined) {
    text = write();
    texts.set(record, text);
  }
  return text;
}

const textOf = (record: object) => kept(record, () => JSON.stringify(record));

type Entry = readonly [name: string, text: string];

/** Sums of texts share their parts until somebody reads them, where `join` would copy a whole kit at each level. */
export function listed(texts: Iterable<string>): string {
  let all = '';
  for (const text of texts) all += all ? `,${text}` : text;
  return all;
}

function objectText(entries: readonly Entry[]): string {
  return `{${listed(entries.map(([name, text]) => `${JSON.stringify(name)}:${text}`))}}`;
}

function listText(texts: readonly string[]): string {
  return `[${listed(texts)}]`;
}

function fields(record: object): Entry[] {
  return Object.entries(record).map(([name, value]) => [name, JSON.stringify(value)]);
}

export function kitText(kit: Kit): string {
  const { pads, ...rest } = kit;
  const entries = fields(rest);
  entries.splice(2, 0, ['pads', listText(pads.map((pad: Pad) => textOf(pad)))]);
  return objectText(entries);
}

function headText(head: PatternHead): string {
  return textOf(head);
}

const NO_STEPS: StepList = [];

/** One character a cell: how strong the beat is on which it begins. Tracks of long cells have no beats to show. */
function shadeOf({ steps, beats }: TrackTiming): string {
  const cell = beats / steps;
  const tiers = [1, 0.5, 0.25].filter((tier) => cell < tier - 1e-9);
  const onGrid = (place: number, tier: number) => Math.abs(place / tier - Math.round(place / tier)) < 1e-6;
  let shade = '';
  for (let at = 0; at < steps; at++) shade += tiers.findIndex((tier) => onGrid(at * cell, tier)) + 1;
  return shade;
}

const shades = new WeakMap<TrackTiming, string>();

function trackText(timing: TrackTiming, steps: StepList = NO_STEPS): string {
  let shade = shades.get(timing);
  if (shade === undefined) {
    shade = shadeOf(timing);
    shades.set(timing, shade);
  }
  return `{"pattern":{"steps":${textOf(steps)}},${timingFields(timing)},"shade":"${shade}"}`;
}

const timingFields = ({ steps, beats, swing }: TrackTiming) => `"steps":${steps},"beats":${beats},"swing":${swing}`;

/** A pattern as documents carry it: each track with its cells and lanes. */
function patternText(project: Project, head: PatternHead): string {
  const cells = project.cells[head.id];
  const lanes = project.lanes[head.id];
  const tracks = (Object.entries(head.tracks) as [TrackId, TrackTiming][]).map(([track, timing]): Entry => {
    const steps = textOf(cells[track] ?? NO_STEPS);
    const automation = lanesText(lanes[track]);
    return [track, `{"pattern":{"steps":${steps}},${timingFields(timing)},"automation":${automation}}`];
  });
  const entries = fields({ ...head, tracks: null });
  entries[1] = ['tracks', objectText(tracks)];
  return objectText(entries);
}

function lanesText(lanes: readonly Lane[] | undefined): string {
  return lanes ? textOf(lanes) : '[]';
}

export function lanesViewText(lanes: { readonly [track: TrackId]: readonly Lane[] }): string {
  return objectText(Object.entries(lanes).map(([track, list]) => [track, lanesText(list)]));
}

export function stepsViewText(project: Project, head: PatternHead): string {
  const cells = project.cells[head.id];
  const tracks = (Object.entries(head.tracks) as [TrackId, TrackTiming][]).map(
    ([track, timing]): Entry => [track, trackText(timing, cells[track])],
  );
  return `{"patternBeats":${head.patternBeats},"tracks":${objectText(tracks)}}`;
}

export function metaText({ info, cursor, patterns }: Project): string {
  const { name, description, ...rest } = info;
  return objectText([
    ['version', String(PROJECT_SCHEMA_VERSION)],
    ...fields({ name, description, octave: cursor.octave, ...rest, currentSongPattern: cursor.currentSongPattern }),
    ['slots', listText(patterns.map(headText))],
  ]);
}

/** Most of what a document is made of, written a little at a time: `breathe` lets others in between. */
export async function prepareTexts(project: Project, breathe: () => Promise<void>): Promise<void> {
  for (const head of project.patterns) {
    patternText(project, head);
    await breathe();
  }
}

/** The whole project in the order in which documents are written. */
export function documentText(project: Project, { mod: _, ...nextIds }: Counters): string {
  const { name, description, ...rest } = project.info;
  const { octave, currentSongPattern } = project.cursor;
  const kits = project.kitIndex.map((kit) => kitText(kitRecord(kit.id, kit.name, project.kits[kit.id])));
  return objectText([
    ['version', String(PROJECT_SCHEMA_VERSION)],
    ...fields({ name, description, octave, currentSongPattern }),
    ['kits', listText(kits)],
    ...fields({ nextIds }),
    ['songPatterns', listText(project.patterns.map((head) => patternText(project, head)))],
    ...fields({
      ...rest,
      songArrangement: project.song,
      samples: project.samples,
      perTrackMidi: project.perTrackMidi,
    }),
  ]);
}
