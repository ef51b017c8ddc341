/*
 * Feeds a store documents that are broken, oversized or merely odd, and checks which of two ways
 * each one goes. Text that holds no usable object is refused as a whole, and the store keeps the
 * very project it had. An object is mended instead: it loads, the answer names what was dropped,
 * and the result must survive saving, loading and an edit. The small builders nest one inside the
 * other, so that a case spells out only the part that is at fault. The last tests look at single
 * values: places of lost tracks, defaults and the sparse form of records.
 */
import { describe, expect, it } from 'vitest';
import { PROJECT_SCHEMA_VERSION } from '../../../vocabulary';
import { ProjectStore } from './store';

/** A store with a project of its own in it, which a refused document must leave alone. */
function taken(): ProjectStore {
  const store = new ProjectStore();
  // A document without kits still loads, as the reader adds a kit and a pattern by itself.
  store.loadProject('{"name":"Mine"}');
  return store;
}

/**
 * Text rather than nested arrays, so that depth costs only characters: deep(2) gives [[1]].
 */
const deep = (levels: number, inside = '1') => '['.repeat(levels) + inside + ']'.repeat(levels);
/**
 * Valid as it stands; its first 40 characters end inside the key "pads", which makes half a file
 * of it.
 */
const whole = JSON.stringify({ kits: [{ id: 'kit1', name: 'Drums', pads: [{ id: 'pad1', params: {} }] }] });

describe('a document that is none', { timeout: 30_000 }, () => {
  // The third column is the error expected. A tower that is closed properly is still a list at the
  // top, so it counts as corrupt whether or not the parser copes with its depth.
  it.each([
    ['nothing', '', 'corrupt'],
    ['half a file', whole.slice(0, 40), 'corrupt'],
    ['a list', '[]', 'corrupt'],
    ['a number', '7', 'corrupt'],
    ['a text', '"kits"', 'corrupt'],
    ['a tower that falls over', '['.repeat(1e6), 'corrupt'],
    ['a tower that stands', deep(1e6), 'corrupt'],
    ['the work of a newer build', `{"version":${PROJECT_SCHEMA_VERSION + 1}}`, 'tooNew'],
  ])('%s is refused and changes nothing', (_what, text, error) => {
    const store = taken();
    // Taken before the load, to be compared with what the store says afterwards.
    const { project, generation, counters } = store;
    expect(JSON.parse(store.loadProject(text))).toMatchObject({ ok: false, error, message: expect.any(String) });
    // Identity, not equality: a refused load may not even swap the tree for an equal one.
    expect(store.project).toBe(project);
    expect([store.generation, store.counters]).toEqual([generation, counters]);
  });
});

/**
 * The fields come last, so a case can replace the id or the name of the only track as well as add
 * to it.
 */
const track = (fields: object) => ({
  kits: [{ id: 'kit1', name: 'Drums', pads: [{ id: 'pad1', name: 'Kick', ...fields }] }],
});
/**
 * The fields belong to the pattern's part for pad1, beside a plain track that it can lead to.
 */
const music = (fields: object) => ({
  ...track({}),
  songPatterns: [{ id: 'pat1', name: 'Intro', kitId: 'kit1', tracks: { pad1: fields } }],
});
const steps = (...list: unknown[]) => music({ pattern: { steps: list } });

describe('a document with faults', { timeout: 30_000 }, () => {
  // The third column lists the repairs that the answer must name. An empty list means that the
  // document is mended without a word.
  it.each<[string, object | string, string[]]>([
    ['nothing in it', {}, []],
    [
      'the wrong kind everywhere',
      { kits: 7, songPatterns: 'x', nextIds: [], name: {}, octave: 'high', samples: null },
      ['unusable name', 'unusable octave', 'unusable nextIds', 'unusable kits', 'unusable songPatterns'],
    ],
    [
      'a tower in the order of its modulators',
      JSON.stringify(track({ lfos: [{ id: 1 }], modOrder: [['lfo', 'T']] })).replace('"T"', deep(1e5)),
      [],
    ],
    ['towers inside', `{"kits":${deep(1e5)},"name":"x","junk":${deep(1e6)}}`, ['unusable kits']],
    [
      'huge numbers',
      {
        ...steps({ active: true, span: 1e300, notes: [{ noteNum: 1e300, length: 1e300 }] }),
        octave: 1e300,
        nextIds: { pad: 1e300 },
      },
      [],
    ],
    [
      'a prototype for a key',
      '{"__proto__":{"name":"x"},"kits":[{"id":"kit1","name":"Drums","pads":[{"params":{"__proto__":{"gain":1},"constructor":1},"ccMap":{"__proto__":{}}}]}]}',
      [],
    ],
    [
      'one id twice',
      {
        kits: [
          { id: 'kit1', name: 'A', pads: [{ id: 'pad1' }, { id: 'pad1' }] },
          { id: 'kit1', name: 'B' },
        ],
        songPatterns: [{ id: 'pat7' }, { id: 'pat7' }, { id: 'pat07' }],
      },
      [],
    ],
    ['ids that leave no room', { kits: [{ id: 'kit4294967295', name: 'A', pads: [{ id: 'pad4294967295' }] }] }, []],
    [
      'two LFOs on one knob',
      track({
        lfos: [
          { id: 1, target: 'filterFreq' },
          { id: 1, target: 'filterFreq' },
        ],
      }),
      ['Drums, Kick: second LFO on filterFreq'],
    ],
    [
      'two lanes on one knob',
      music({ automation: [{ target: 'gain' }, { target: 'gain' }] }),
      ['Intro, Kick: second lane on gain'],
    ],
    [
      'a lane on a modulator',
      music({ automation: [{ target: 'lfo:1:depth' }] }),
      ['Intro, Kick: unknown target lfo:1:depth'],
    ],
    [
      'two controls of one identity',
      track({
        ccControls: [
          { ccNum: 7, value: 1 },
          { ccNum: 7, value: 2 },
        ],
      }),
      ['Drums, Kick: second control cc:7'],
    ],
    [
      'choices nobody knows',
      track({ params: { filterType: 'wobble', gain: 'loud', oddity: 'kept' } }),
      ['Drums, Kick: unusable filterType', 'Drums, Kick: unusable gain'],
    ],
    [
      'music of a track that is gone',
      {
        ...track({}),
        songPatterns: [{ name: 'Intro', kitId: 'kit1', tracks: { pad9: { automation: [{ target: '' }] }, pad8: {} } }],
      },
      ['Intro: music of the missing track pad9'],
    ],
    [
      'a song row without its pattern',
      { songArrangement: [{ pattern: 'pat9' }] },
      ['Song row 1: its pattern is missing'],
    ],
    [
      'a condition that cannot come true',
      steps({ active: true, condition: '5 of 4' }),
      ['Intro, Kick: unusable condition'],
    ],
  ])('with %s is mended and says so', (_what, document, dropped) => {
    const store = taken();
    // Some cases have to be text: in an object literal a `__proto__` key would set the prototype
    // and never reach the document.
    const answer = JSON.parse(store.loadProject(typeof document === 'string' ? document : JSON.stringify(document)));
    expect(answer.ok).toBe(true);
    // The answer may lack the list when nothing was dropped. Both sides are sorted, so the order
    // of repairs is free but their number is not.
    expect([...(answer.dropped ?? [])].sort()).toEqual([...dropped].sort());
    const { project } = store;
    expect(project.patterns.every(({ kitId }) => project.kits[kitId])).toBe(true);
    // Three patterns that claim pat7, pat7 and pat07 must end up with three different ids.
    expect(new Set(project.patterns.map(({ id }) => id)).size).toBe(project.patterns.length);
    const text = store.saveProject();
    // What was mended once needs no more mending: the second load reports nothing, and saving
    // again gives the same text to the letter.
    expect(JSON.parse(store.loadProject(text))).toEqual({ ok: true });
    expect(store.saveProject()).toBe(text);
    const add = {
      op: 'addTrack',
      kitId: project.kitIndex[0].id,
      name: '',
      kind: 'voice',
      voiceType: 'mono',
      defaultNote: 'c4',
    };
    // Adding a track needs a kit in the index and counters with room left, which the cases with
    // huge ids put to the test.
    expect(store.applyEdit(JSON.stringify(add))).toBeGreaterThan(0);
  });

  it('keeps the music of a pattern whose kit is gone, place by place', () => {
    const store = taken();
    const played = { pattern: { steps: [{ active: true, notes: [{ noteNum: 40 }] }] } };
    // No kit5 exists, so the pattern falls to kit1. There pad77, the first track of the pattern,
    // hands its music to pad1, the first of the kit.
    const document = { ...track({}), songPatterns: [{ id: 'pat1', kitId: 'kit5', tracks: { pad77: played } }] };
    store.loadProject(JSON.stringify(document));
    expect(store.project.cells.pat1.pad1[0]?.notes[0].noteNum).toBe(40);
  });

  it('gives a number that says nothing its default, not the nearest that it could be', () => {
    const store = taken();
    const { kits } = track({ lfos: [{ id: 1, speed: 0 }] });
    const info = { baseTuning: 0, timeSigNum: 0, stepsPerPage: 9 };
    const pattern = { id: 'pat1', kitId: 'kit1', patternBeats: 0, tracks: { pad1: { beats: 0 } } };
    store.loadProject(JSON.stringify({ ...info, kits, songPatterns: [pattern] }));
    const { project } = store;
    expect(project.info).toMatchObject({ baseTuning: 440, timeSigNum: 4, stepsPerPage: 16 });
    expect(project.patterns[0]).toMatchObject({ patternBeats: 4, tracks: { pad1: { beats: 4 } } });
    expect(project.kits.kit1.pads.pad1.lfos?.[0].speed).toBe(1);
    // A tuning that is only too high does go to the nearest end, 900 to 450, and 12 is a page
    // length that is kept.
    store.loadProject(JSON.stringify({ baseTuning: 900, stepsPerPage: 12 }));
    expect(store.project.info).toMatchObject({ baseTuning: 450, stepsPerPage: 12 });
  });

  it('reads sparse and full forms of a record alike', () => {
    const store = taken();
    const note = { id: 'note1', velocity: 0.5, position: 0, length: 1, noteNum: 60 };
    const full = {
      active: 1,
      notes: [{ ...note, retrigger: 1, chance: 100 }],
      chance: 100,
      span: 1,
      voiceOverride: null,
    };
    // Values equal to their defaults vanish from the record, and so do the empty cells after the
    // last full one.
    store.loadProject(JSON.stringify(steps(full, null, { active: false }, null)));
    expect(store.project.cells.pat1.pad1).toEqual([{ active: true, notes: [note] }]);
  });
});
