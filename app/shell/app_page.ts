// What becomes of the page under the app: turned, covered, left, shown again.

import { keepLastWords } from '../lifecycle/local_storage';
import { enterField } from '../ui/focus';
import { TYPED_INPUT } from '../ui/html';
import { installMixin, type PelmatraApp } from './app';

export class AppPage {
  /** Once, for the page's life. */
  _wirePageLife(this: PelmatraApp): void {
    const reconcile = (event: TouchEvent) => this._reconcileHeldTouches(event);
    for (const name of ['touchstart', 'touchend', 'touchcancel'] as const) document.addEventListener(name, reconcile);
    // After them: on one touch the scroller must find a stuck key released.
    this._initHeldScroll();
    // A gesture of the system took the window. The fingers it took with it will never lift.
    addEventListener('blur', () => this._releaseHeldKeysOnInterrupt());
    document.addEventListener('visibilitychange', () => {
      if (document.visibilityState === 'hidden') this._onPageHidden();
      else this._onPageShown();
    });
    document.addEventListener('answeredlate', () =>
      this._renderAfterEdit(() => {
        this._finishUndoRedo();
        this._renderMidiSetup();
      }),
    );
    // The last word of the page to an engine that still hears. What waits goes first, for a save takes its time.
    addEventListener('beforeunload', () => {
      this._sayLastWords();
      this._flushQueuedEdits();
      if (this._pendingSave) this._bgSave();
    });
    // A file that is dropped here would take the page's place.
    for (const type of ['dragover', 'drop'] as const) {
      addEventListener(type, (event) => {
        const isText = event.target instanceof Element && event.target.matches(`${TYPED_INPUT}, textarea`);
        if (!isText) event.preventDefault();
      });
    }
    addEventListener('pagehide', () => {
      this._sayLastWords();
      this._releaseHeldKeysOnInterrupt();
      this._flushSaveNow();
    });
  }

  /** The process may end at any time from now on: all that must survive starts here, not on a timer. */
  _onPageHidden(this: PelmatraApp): void {
    this._releaseHeldKeysOnInterrupt();
    // Before the save, so that an audition is never kept.
    this._cancelPreviewSession();
    this._flushTypedText();
    if (this.backgroundBehaviour !== 'keep') {
      if (this.playing) this._stop();
      // Stopped, it silences every tail, which would otherwise freeze with the stream and ring on at the return.
      this._stop();
      this._schedulePauseStream();
    }
    this._flushSaveNow();
    this._releaseWakeLock();
  }

  /** The save is asked for here: the store's answer may come too late for it. */
  _flushTypedText(this: PelmatraApp): void {
    if (enterField()) this._scheduleSave();
  }

  /** What is typed when the page goes is kept here, too: the engine may end before it has stored it. */
  _sayLastWords(this: PelmatraApp): void {
    const sent: string[] = [];
    this._lastWords = sent;
    this._flushTypedText();
    this._lastWords = null;
    if (sent.length > 0) keepLastWords(sent);
  }

  _onPageShown(this: PelmatraApp): void {
    this._repaintAfterWake();
    this._showGestureHint();
    this._resumeStream();
    this._requestWakeLock();
  }

  /** Turns the layout. Open curves and the voice graph close; a sample editor moves to its other surface. */
  _setPortraitMode(this: PelmatraApp, on: boolean): void {
    this.portraitMode = on;
    document.body.classList.toggle('portrait-mode', on);
    this._closeMainAreaEditors(true);
    this._drawerSettle(false);
    // A page holds another number of steps now, so a remembered one may not exist.
    this._trackPage.clear();
    this._scheduleStepsAreaRender();
    this._rerenderKeyboard();
    this._renderCurrentSidebar();
  }

  /** Who stays on the screen afterwards rebuilds the main area, which brings the grid back. */
  _closeMainAreaEditors(this: PelmatraApp, rotating = false): void {
    if (!rotating) this._exitSampleEdit();
    this._automationEditState = null;
    this._envEditState = null;
    this._closeVoiceGraph();
    document.body.classList.remove('auto-edit-mode');
    this._dropMainAreaSurface();
    if (rotating && this._sampleEditState) this._refreshSampleEditor();
  }

  /** Upright, the voice graph is a part of the sidebar and the sequencer is still what the user sees. */
  _mainAreaEditorUp(this: PelmatraApp): boolean {
    if (this._automationEditState || this._envEditState || this._sampleEditState) return true;
    return this._graphOpen && !this.portraitMode;
  }
}

installMixin(AppPage);
