// Scrolling while a key is held. The browser pans for a single finger only, so exactly while somebody plays, a second
// finger would find the page frozen. Then, and only then, it is scrolled by hand, with momentum.

import { type DragSample, launchSpeed, noteDrag, slowedBy } from './fling';

/** The finger that scrolls. */
interface Claim {
  readonly id: number;
  readonly el: Element;
  readonly startY: number;
  readonly startScrollTop: number;
  readonly samples: DragSample[];
}

interface Glide {
  readonly el: Element;
  speed: number;
  last: number;
}

const timeOf = (event: Event): number => event.timeStamp || performance.now();

export class HeldScroll {
  private claim: Claim | null = null;
  private glide: Glide | null = null;

  constructor(
    private readonly keysHeld: () => boolean,
    private readonly scrollableAt: (node: Node | null) => Element | null,
  ) {
    document.addEventListener('touchstart', (event) => this.land(event), { passive: false });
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
    if (!el) return;
    const samples = [{ t: timeOf(event), y: touch.clientY }];
    this.claim = { id: touch.identifier, el, startY: touch.clientY, startScrollTop: el.scrollTop, samples };
  }

  private drag(event: TouchEvent): void {
    const { claim } = this;
    const touch = claim && changed(event, claim.id);
    if (!touch) return;
    if (!claim.el.isConnected) {
      this.claim = null;
      return;
    }
    claim.el.scrollTop = claim.startScrollTop - (touch.clientY - claim.startY);
    noteDrag(claim.samples, { t: timeOf(event), y: touch.clientY });
    if (event.cancelable) event.preventDefault();
  }

  /** The keys may long be free: handing a drag back to the browser half-way would stutter. */
  private lift(event: TouchEvent, thrown: boolean): void {
    const { claim } = this;
    if (!claim || !changed(event, claim.id)) return;
    this.claim = null;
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
