/*
 * Hands hurt files of four kinds to `fileOpen` and checks that each is either refused without a
 * trace or opened into a project that reads again with nothing dropped. Even turns spoil the bytes
 * of a good file, odd turns write a well-formed file around a document changed in up to four
 * places. One device serves all files of a kind, so the state to compare with is taken anew before
 * each call.
 */
import { describe, expect, it } from 'vitest';
import { device, filled } from '../../../tests/fixtures/device';
import { chance } from '../../../tests/fixtures/random_edits';
import type { FileKind } from '../../../vocabulary';
import { readFile, writeDocument } from './container';
import { bytesReader, MemoryWriter } from './memory';

/** Files of each kind; the setting FILES asks for more. */
const FILES = Number(process.env.FILES ?? 150);

type Random = () => number;
const whole = (random: Random, below: number) => Math.floor(random() * below);

/** What a bad disk or a bad line does to bytes. */
function spoilt(bytes: Uint8Array<ArrayBuffer>, random: Random): Uint8Array<ArrayBuffer> {
  const at = whole(random, bytes.length);
  // May lie past the end, where `subarray` and `fill` stop at the last byte. With 100 bytes, `at`
  // 10 and `to` 14, the cut leaves 96 bytes and the repeat makes 104.
  const to = at + whole(random, 64);
  switch (whole(random, 5)) {
    case 0:
      return bytes.slice(0, at);
    case 1:
      return Uint8Array.from([...bytes.subarray(0, at), ...bytes.subarray(to)]);
    case 2:
      return Uint8Array.from([...bytes.subarray(0, to), ...bytes.subarray(at)]);
    case 3:
      return bytes.slice().fill(whole(random, 256), at, to);
    default:
      return bytes.slice().fill(bytes[at] ^ (1 << whole(random, 8)), at, at + 1);
  }
}

const ODD = [null, true, -1, 0, 1e300, 0.5, '', 'pad1', 'kit1', '__proto__', [], {}, [[[]]], [null], 'x'.repeat(5000)];

/** What another program might write: a sound file around a document that is wrong somewhere. */
function rewritten(document: string, random: Random): string {
  const root = JSON.parse(document);
  for (let changes = 1 + whole(random, 4); changes; changes--) {
    let place = root;
    for (;;) {
      const keys = Object.keys(place);
      if (!keys.length) break;
      const key = keys[whole(random, keys.length)];
      const next = place[key];
      // Goes deeper 85 times in 100, so most changes land far inside, yet a whole branch can still
      // be lost at once.
      if (next && typeof next === 'object' && random() < 0.85) {
        place = next;
        continue;
      }
      // In an array this leaves a hole, which JSON writes as null. The odd values are cloned
      // because a later change may walk into one and would alter `ODD` for the files after it.
      if (random() < 0.2) delete place[key];
      else place[key] = structuredClone(ODD[whole(random, ODD.length)]);
      break;
    }
  }
  return JSON.stringify(root);
}

describe('files that were hurt or made by somebody else', { timeout: 600_000 }, () => {
  it.each<FileKind>(['project', 'kit', 'pattern', 'voice'])('of a %s are refused or repaired', async (kind) => {
    const random = chance(20270101);
    const bytes = await (await filled()).file(kind);
    const contents = await readFile(bytesReader(bytes));
    if (typeof contents === 'string') throw new Error(contents);
    const { store, sounds, call, open } = device();
    const counts = { refused: 0, opened: 0 };
    for (let file = 0; file < FILES; file++) {
      let next = spoilt(bytes, random);
      // Spoilt bytes may fail before their document is looked at; these files get that far.
      if (file % 2) {
        const out = new MemoryWriter();
        await writeDocument(out, kind, rewritten(contents.document, random));
        next = out.bytes;
      }
      const { project, generation, counters } = store;
      const held = await sounds.entries();
      const answer = await call('fileOpen', open(next), 'Some file');
      if (answer.ok) {
        counts.opened++;
        if (answer.held) await call('fileOpenHeld', true);
        const text = store.saveProject();
        // What has landed is sound: it reads again with nothing to repair.
        expect(store.readDocument(text)).toMatchObject({ ok: true, dropped: [] });
        store.loadProject('null');
      } else {
        counts.refused++;
        expect(answer).toMatchObject({ error: expect.any(String), message: expect.stringMatching(/^This .*\.$/) });
        expect(store.project).toBe(project);
        expect([store.generation, store.counters, await sounds.entries()]).toEqual([generation, counters, held]);
      }
    }
    // With 150 files, at least 16 must go each way, or one half of the checks would hardly have
    // run.
    expect(counts.refused).toBeGreaterThan(FILES / 10);
    expect(counts.opened).toBeGreaterThan(FILES / 10);
  });
});
