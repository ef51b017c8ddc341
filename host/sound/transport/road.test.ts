/*
 * Plays both ends of a Road by hand: commands go in on one side, and an audio side that renders
 * only when asked answers on the other. Orders reach that side at once, but the road learns of
 * their effect only when a report is handed back, so the tests can look at it in every state
 * between. What it shows is read as a trail, from `frame()` for the transport itself and from
 * `heard()` for what the player still hears.
 */
import { describe, expect, test } from 'vitest';
import { playheadTrail, UNSETTLED } from '../../../vocabulary/index';
import { changed } from './changes';
import { apply } from './commands';
import { Listener, project } from './fixture';
import { playheadOf } from './playhead';
import { type Order, Road } from './road';

/** An audio thread that is told everything at once, and renders only when asked. */
class Far {
  readonly audio = new Listener(project());
  /**
   * Kept between orders, since a stage order may bring no change and then lays the same document
   * in again under its new number.
   */
  private document: unknown = null;

  postMessage(order: Order): void {
    const { transport } = this.audio;
    if (order.kind === 'resume') transport.resume(playheadTrail(order.frame));
    else if (order.kind === 'command') apply(transport, order.number, order.command);
    else if (order.kind === 'stage') {
      // Cloned as a message to another thread would be, so that the two sides share no objects.
      if (order.change) this.document = changed(this.document, structuredClone(order.change));
      transport.stage(this.document as never, order.gen, order.replaced);
    }
  }

  /**
   * Makes a report without delivering it, which lets a test hold one back and hand it over late.
   */
  says() {
    const { transport } = this.audio;
    // Takes the notes out of the recorder's own list, so that no later report carries them again.
    const recorded = transport.recorder.placed.splice(0);
    return { frame: playheadOf(transport), recorded, midi: [], peaks: [], ended: 0 };
  }

  report(road: Road): void {
    road.hear(this.says());
  }
}

const trail = (road: Road) => playheadTrail(road.frame());

describe('the road to the audio thread', () => {
  test('without one, commands and edits show at once, and a Play waits unheard', () => {
    const road = new Road();
    expect(road.frame().length).toBe(13);
    road.stage(project({ song: [{}, {}] }), 5);
    const fence = road.send('transportSetSongPointer', 'row2');
    road.send('transportPlay', 0, true);
    // The Play went out right after the pointer and took the next number, hence one above `fence`.
    expect(trail(road)).toMatchObject({ gen: 5, fence: fence + 1, pointer: 'row2', playing: UNSETTLED });
    const far = new Far();
    road.open(far);
    far.audio.run(64);
    far.report(road);
    expect(trail(road)).toMatchObject({ playing: 1, songRow: 'row2' });
  });

  test('Stop and Play in one turn never look like a transport that stopped by itself', () => {
    const road = new Road();
    const far = new Far();
    road.stage(project(), 1);
    road.open(far);
    road.send('transportPlay', 0, false);
    far.audio.run(64);
    far.report(road);
    expect(trail(road).playing).toBe(1);
    road.send('transportStop');
    road.send('transportPlay', 0, false);
    const seen = [trail(road).playing];
    // Both commands have arrived but no frame has been rendered since, so this report must not
    // settle anything yet.
    far.report(road);
    seen.push(trail(road).playing);
    // `run` takes the frame to reach, not an amount: after 64 this renders 64 more.
    far.audio.run(128);
    far.report(road);
    seen.push(trail(road).playing);
    expect(seen).toEqual([UNSETTLED, UNSETTLED, 1]);
  });

  test('music that ends while it is recorded goes on for the player until its end is heard', () => {
    const road = new Road();
    const far = new Far();
    road.stage(project({ patterns: [{ patternBeats: 1 }], song: [{}] }), 1);
    road.open(far);
    let hearEnd = () => {};
    road.onEnd = (heard) => {
      hearEnd = heard;
    };
    const end = (recording: boolean) => {
      const { now } = far.audio.transport;
      road.send('setUiSelection', '', -1, recording);
      road.send('transportPlay', 0, true);
      // Both count from the same `now`: one report while the music plays, then one 29936 frames
      // later, when it has ended.
      for (const frames of [64, 30000]) {
        far.audio.run(now + frames);
        far.report(road);
      }
      return playheadTrail(road.heard());
    };
    expect(end(false).playing).toBe(0);
    // Armed, the same ending stays hidden from `heard()`, while `frame()` already says 0.
    expect(end(true)).toMatchObject({ playing: 1, pattern: 'pat1' });
    expect(trail(road).playing).toBe(0);
    const fence = road.send('transportFence');
    far.report(road);
    // Only the ending is held back: a newer fence still gets through.
    expect(playheadTrail(road.heard())).toMatchObject({ playing: 1, fence });
    hearEnd();
    expect(playheadTrail(road.heard())).toEqual(trail(road));
    end(true);
    // A Stop ends the waiting by itself; `hearEnd` is not called this time.
    road.send('transportStop');
    far.report(road);
    expect(playheadTrail(road.heard()).playing).toBe(0);
  });

  test('what was recorded in a project never reaches the one that has taken its place, also when it was on its way', () => {
    const road = new Road();
    const far = new Far();
    road.stage(project(), 1);
    road.open(far);
    road.send('setUiSelection', '', -1, true);
    road.send('transportPlay', 0, false);
    const play = () => {
      road.send('recordNoteOn', 'pad1' as never, 60, 1, 0);
      far.audio.run(far.audio.transport.now + 6400);
      return far.says();
    };
    // The key is never released, so its note is placed without a length: one entry.
    road.hear(play());
    expect(road.recorded.length).toBe(1);
    // Already taken from the recorder, but delivered only after the project has been replaced.
    const late = play();
    road.stage(project(), 2, true);
    road.hear(late);
    expect(road.recorded).toEqual([]);
    road.send('transportPlay', 0, false);
    road.hear(play());
    expect(road.recorded.length).toBe(1);
  });

  test('a rebuilt stream plays on, knows its settings, and numbers only grow', () => {
    const road = new Road();
    const old = new Far();
    road.stage(project({ patterns: [{}, {}] }), 9);
    road.open(old);
    road.send('setUiSelection', '', -1, true);
    road.send('transportPlay', 0, false);
    old.audio.run(6400);
    old.report(road);
    // Said while the stream breaks off: the old thread never answers.
    const cue = road.send('transportQueuePattern', 'pat2');
    const fresh = new Far();
    road.open(fresh);
    // The new thread has not reported yet, so this is still carried over from the old one.
    expect(trail(road)).toMatchObject({ playing: 1 });
    fresh.report(road);
    expect(trail(road)).toMatchObject({ playing: 1, gen: 9, fence: cue, pendingPattern: 'pat2' });
    expect(fresh.audio.transport.recorder.armed).toBe(true);
    road.close();
    expect(trail(road)).toMatchObject({ playing: 0, gen: 9, fence: cue });
  });

  test('a Play that a closing stream has heard and never played is played by the next one', () => {
    const road = new Road();
    const old = new Far();
    road.stage(project(), 1);
    road.open(old);
    road.send('transportPlay', 0, false);
    // Reported without rendering: the old thread has the Play but has not begun it.
    old.report(road);
    const fresh = new Far();
    road.open(fresh);
    fresh.audio.run(64);
    fresh.report(road);
    expect(trail(road).playing).toBe(1);
  });

  test("a master's stop that a closing stream never answered stops the next one", () => {
    const road = new Road();
    const old = new Far();
    road.stage(project(), 1);
    road.open(old);
    road.send('transportPlay', 0, false);
    old.audio.run(6400);
    old.report(road);
    // No report follows, so the last thing the road heard from the old thread is that it plays.
    road.send('masterStop', null);
    const fresh = new Far();
    road.open(fresh);
    fresh.audio.run(64);
    fresh.report(road);
    expect(trail(road).playing).toBe(0);
  });
});
