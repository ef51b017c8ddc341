// Scrolling while a key is held. The browser pans for a single finger only, so exactly while somebody plays, a second
// finger would find the page frozen. Then, and only then, it is scrolled by hand, with momentum.

import { isIdleTouch } from '../ui';
import { type DragSample, launchSpeed, noteDrag, slowedBy } from './fling';

/** So far a finger goes before it is known to scroll, in pixels. */
const SLOP_PX = 5;

/** The finger that scrolls, or may come to. */
interface Claim {
  readonly id: number;
  readonly pointer: number;
  readonly el: Element;
  readonly startX: number;
  readonly startY: number;
  readonly startScrollTop: number;
  readonly samples: DragSample[];
  scrolling: boolean;
}

interface Glide {
  readonly el: Element;
  speed: number;
  last: number;
}

/** Whether the browser itself would let a finger pan here, up and down, if it were the only one. */
function pansAt(node: Node, scroller: Element): boolean {
  for (let at: Node | null = node; at; at = at.parentNode) {
    if (at instanceof Element && !/auto|manipulation|pan-y/.test(getComputedStyle(at).touchAction)) return false;
    if (at === scroller) return true;
  }
  return true;
}

const timeOf = (event: Event): number => event.timeStamp || performance.now();

export class HeldScroll {
  private claim: Claim | null = null;
  /** Of the newest press: its touch event follows. */
  private pointer = 0;
  private glide: Glide | null = null;

  constructor(
    private readonly keysHeld: () => boolean,
    private readonly scrollableAt: (node: Node | null) => Element | null,
  ) {
    addEventListener('pointerdown', ({ pointerId }) => (this.pointer = pointerId), true);
    document.addEventListener('touchstart', (event) => this.land(event), { passive: false });
    // One that only stops a list is kept from what lies there, and comes no further.
    addEventListener('touchstart', (event) => isIdleTouch(event) && this.land(event), {
      capture: true,
      passive: false,
    });
    document.addEventListener('touchmove', (event) => this.drag(event), { passive: false });
    document.addEventListener('touchend', (event) => this.lift(event, true));
    // Taken away by the system, which is no flick.
    document.addEventListener('touchcancel', (event) => this.lift(event, false));
  }

  /** The start itself stays uncancelled, or a tap on a button under the finger would lose its click. */
  private land(event: TouchEvent): void {
    this.glide = null;
    // A control that handles touches itself has cancelled this one.
    if (this.claim || !this.keysHeld() || event.defaultPrevented) return;
    const touch = event.changedTouches[0];
    const el = this.scrollableAt(touch.target as Node);
    if (!el || !pansAt(touch.target as Node, el)) return;
    this.claim = {
      id: touch.identifier,
      pointer: this.pointer,
      el,
      startX: touch.clientX,
      startY: touch.clientY,
      startScrollTop: el.scrollTop,
      samples: [{ t: timeOf(event), y: touch.clientY }],
      scrolling: false,
    };
  }

  /** One that scrolls is taken from what it lies on. Sideways it means that; on a slider for good. */
  private decide(claim: Claim, touch: Touch): boolean {
    const across = Math.abs(touch.clientX - claim.startX);
    const along = Math.abs(touch.clientY - claim.startY);
    if (Math.max(across, along) < SLOP_PX) return false;
    if (across > along) {
      if (touch.target instanceof HTMLInputElement) this.claim = null;
      return false;
    }
    claim.scrolling = true;
    touch.target.dispatchEvent(
      new PointerEvent('pointercancel', { pointerId: claim.pointer, pointerType: 'touch', bubbles: true }),
    );
    return true;
  }

  private drag(event: TouchEvent): void {
    const { claim } = this;
    const touch = claim && changed(event, claim.id);
    if (!touch) return;
    if (!claim.el.isConnected) {
      this.claim = null;
      return;
    }
    if (!claim.scrolling && !this.decide(claim, touch)) return;
    claim.el.scrollTop = claim.startScrollTop - (touch.clientY - claim.startY);
    noteDrag(claim.samples, { t: timeOf(event), y: touch.clientY });
    if (event.cancelable) event.preventDefault();
  }

  /** The keys may long be free: handing a drag back to the browser half-way would stutter. */
  private lift(event: TouchEvent, thrown: boolean): void {
    const { claim } = this;
    if (!claim || !changed(event, claim.id)) return;
    this.claim = null;
    if (!claim.scrolling) return;
    const speed = thrown ? launchSpeed(claim.samples, timeOf(event)) : 0;
    if (speed === 0) return;
    this.glide = { el: claim.el, speed, last: performance.now() };
    this.nextStep(this.glide);
  }

  private nextStep(glide: Glide): void {
    requestAnimationFrame(() => {
      if (this.glide === glide && this.step(glide)) this.nextStep(glide);
      else if (this.glide === glide) this.glide = null;
    });
  }

  /** False at the end of the content, of the speed, or of the element. */
  private step(glide: Glide): boolean {
    const { el } = glide;
    if (!el.isConnected) return false;
    const now = performance.now();
    const elapsed = Math.max(0, now - glide.last);
    glide.last = now;
    const end = Math.max(0, el.scrollHeight - el.clientHeight);
    const next = Math.min(Math.max(el.scrollTop + glide.speed * elapsed, 0), end);
    if (next === el.scrollTop) return false;
    el.scrollTop = next;
    glide.speed = slowedBy(glide.speed, elapsed);
    return glide.speed !== 0;
  }
}

function changed({ changedTouches }: TouchEvent, id: number): Touch | undefined {
  return Array.from(changedTouches).find(({ identifier }) => identifier === id);
}
