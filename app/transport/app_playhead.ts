// The engine's transport as the view sees it. While it plays, one question a frame; while it stands, one read after each
// command that may have moved something. The view keeps no clock and no position of its own.

import type { PatternId, PlayheadTrail } from '../../vocabulary';
import { installMixin, type PelmatraApp } from '../shell/app';
import { nextFrame } from '../store/next_frame';
import { cellUnder, judgeFrame, moved, type PlayheadFrame, trailOf } from './playhead';

/** Milliseconds in which Play must be confirmed, and the respite while a late one is looked into. */
const START_PATIENCE_MS = 4000;
const VERIFY_RESPITE_MS = 60_000;
/** Milliseconds after which an unanswered question is given up. */
const ANSWER_PATIENCE_MS = 1000;
/** How often a standing transport is asked again for a frame that shows the last commands applied. */
const TRANSPORT_READ_FRAMES = 60;

export class AppPlayhead {
  /** Each loop knows its run: after Stop and Play within one frame, the old one finds itself replaced. */
  _startEnginePlayheadLoop(this: PelmatraApp): void {
    if (this._enginePlayheadActive) return;
    this._enginePlayheadActive = true;
    this._enginePlayheadRun += 1;
    // An answer to the run before would be taken for this one's.
    this._enginePlayheadGen += 1;
    this._enginePlayheadPending = false;
    this._enginePlayVerifying = false;
    this._expectPlaying();
    const run = this._enginePlayheadRun;
    const tick = () => {
      if (run === this._enginePlayheadRun && this._tickPlayhead()) requestAnimationFrame(tick);
    };
    requestAnimationFrame(tick);
  }

  _expectPlaying(this: PelmatraApp): void {
    this._engineSawPlaying = false;
    this._enginePlayDeadline = performance.now() + START_PATIENCE_MS;
  }

  /** One frame of the loop. False once the transport stands: no frame will tell where everything came to rest. */
  _tickPlayhead(this: PelmatraApp): boolean {
    if (!this._enginePlayheadActive || !this.playing) {
      this._enginePlayheadActive = false;
      this._pullTransport();
      if (this.songViewActive) this._paintSongPointer();
      return false;
    }
    this._askPlayhead(performance.now());
    if (this.recording || this._ccRecordLive()) this._drainRecordedEdits();
    return true;
  }

  /** One question at a time. The tag tells a late answer from the one that is waited for. */
  _askPlayhead(this: PelmatraApp, now: number): void {
    if (this._enginePlayheadPending) {
      if (now - this._enginePlayheadPendingAt <= ANSWER_PATIENCE_MS) return;
      this._enginePlayheadGen += 1;
      this._enginePlayheadPending = false;
      return;
    }
    this._enginePlayheadGen += 1;
    this._enginePlayheadPending = true;
    this._enginePlayheadPendingAt = now;
    const tag = this._enginePlayheadGen;
    this.engine.transportPlayhead((frame) => {
      if (tag !== this._enginePlayheadGen || !this.playing) return;
      this._enginePlayheadPending = false;
      this._applyPlayheadFlat(frame);
    });
  }

  /** The order matters: what follows the pattern reads what the frame says of the song and of the cue. */
  _applyPlayheadFlat(this: PelmatraApp, flat: PlayheadFrame): void {
    const trail = trailOf(flat);
    if (!flat || !trail) return;
    const run = { confirmed: this._engineSawPlaying, deadline: this._enginePlayDeadline };
    const verdict = judgeFrame(trail.playing, run, performance.now());
    if (verdict === 'ended') this._onEngineStoppedItself();
    else if (verdict === 'anew') this._expectPlaying();
    else if (verdict === 'doubt') this._verifyPlaying();
    if (verdict !== 'mirror') return;
    this._engineSawPlaying = true;

    const songWas = this._songPlaying;
    this._songPlaying = trail.songRow !== null;
    const songMoved = this._adoptTransportFrame(trail);
    this._engineFollowPattern(trail.pattern);
    this._engineStepBookkeeping(flat);
    this._updateStepHighlight();
    this._engineFollowPendingLocate(trail.locate);
    // A row and its pass change together, so they are painted together.
    const passMoved = this._engineFollowSongRepeat(trail.repeat);
    if (this.songViewActive && (songMoved || passMoved || songWas !== this._songPlaying)) this._paintSongPointer();
  }

  /** Play is overdue: asks once more, on a road of its own, before the run is given up. */
  _verifyPlaying(this: PelmatraApp): void {
    if (this._enginePlayVerifying) return;
    this._enginePlayVerifying = true;
    this._enginePlayDeadline = performance.now() + VERIFY_RESPITE_MS;
    const run = this._enginePlayheadRun;
    let open = true;
    const settle = (playing: boolean) => {
      if (!open) return;
      open = false;
      clearTimeout(patience);
      if (run !== this._enginePlayheadRun || !this._enginePlayheadActive) return;
      this._enginePlayVerifying = false;
      if (playing) {
        this._engineSawPlaying = true;
        this._enginePlayDeadline = null;
      } else if (!this._engineSawPlaying) this._onEngineFailedToStart();
    };
    const patience = setTimeout(() => settle(false), ANSWER_PATIENCE_MS);
    this.engine.transportPlayhead((frame) => settle(trailOf(frame)?.playing === 1));
  }

  /** A step lands only on the track it names, wherever that sits; another kit's lights nothing. */
  _engineStepBookkeeping(this: PelmatraApp, flat: readonly number[]): void {
    const pads = this._snapPads();
    for (let place = 0; place < pads.length; place++) {
      this._padHighlightStep[place] = cellUnder(flat, pads[place].id, place);
    }
  }

  /** The one writer of what is known of the transport. True when the song pointer or the queued row moved. */
  _adoptTransportFrame(this: PelmatraApp, wire: PlayheadTrail): boolean {
    const before = this._transport;
    this._transport = wire;
    if (moved(before, wire, 'pendingPattern')) this._refreshPatternSelect();
    const songMoved = moved(before, wire, 'pointer', 'pending');
    if (songMoved && !this.playing && this.songViewActive) this._paintSongPointer();
    this._updateSongPosReadout(wire.posCenti, wire.posMs);
    return songMoved;
  }

  /** An id of the last frame, null for none. */
  _transportField<F extends keyof PlayheadTrail>(this: PelmatraApp, field: F): PlayheadTrail[F] | null {
    return this._transport?.[field] || null;
  }

  /** The pattern that the transport goes to at the end of the cycle. */
  get _queuedPattern(): PatternId | null {
    return (this as unknown as PelmatraApp)._transportField('pendingPattern');
  }

  get _pendingPatternIdx(): number {
    const view = this as unknown as PelmatraApp;
    return view._patternPos(view._queuedPattern);
  }

  /** Reads the standing transport, once it shows what the view has sent and holds. The newest read wins. */
  async _pullTransport(this: PelmatraApp): Promise<void> {
    this._transportPull += 1;
    const read = this._transportPull;
    const gen = this._snapGen;
    const fence = await this.engine.transportFence();
    const wanted = () => read === this._transportPull && !this.playing;
    const ask = (left: number) => {
      if (!wanted()) return;
      this.engine.transportPlayhead((frame) => {
        const trail = trailOf(frame);
        if (!trail || !wanted()) return;
        if (trail.fence >= fence && trail.gen >= gen) {
          this._adoptTransportFrame(trail);
          // A jump that waited for the end of the cycle went with the stop.
          this._engineFollowPendingLocate(trail.locate);
        } else if (left > 0) nextFrame(() => ask(left - 1));
      });
    };
    ask(TRANSPORT_READ_FRAMES);
  }

  /** Brings in the end of a take: the engine flushes the last points only as it handles that end. */
  async _drainBehindEngine(this: PelmatraApp): Promise<void> {
    const fence = await this.engine.transportFence();
    const ask = (left: number) => {
      this.engine.transportPlayhead((frame) => {
        const trail = trailOf(frame);
        if (trail && trail.fence >= fence && !this._recDrainPending) this._drainRecordedEdits();
        else if (left > 0) nextFrame(() => ask(left - 1));
      });
    };
    ask(TRANSPORT_READ_FRAMES);
  }
}

installMixin(AppPlayhead);
