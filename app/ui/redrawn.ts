// Panels are drawn anew while somebody still means a control in them: a finger that is down, the focus, a dialog whose
// answer is to come.

/** By what it stands for and what it is called. Its like are told apart by their order. */
function nameOf(el: Element): string {
  const { localName, classList, id } = el;
  const called = el.matches('button, a, [role=option]') ? el : el.querySelector(':scope > :is(label, .knob-label)');
  const ids = Object.values((el as HTMLElement).dataset);
  return [localName, classList[0], id, ...ids, called?.textContent].join(' ');
}

const alikeIn = (parent: Element | null, name: string): Element[] =>
  [...(parent?.children ?? [])].filter((el) => nameOf(el) === name);

/**
 * Remembers where a control stands in its panel. Answers what finds it from then on, however often that is redrawn: the
 * control itself while it is on the page, or what it was redrawn as, or null once it has gone. It also looks into a new
 * drawing of the panel that is not on the page yet.
 */
export function finderOf<E extends Element>(control: E, panel: Element = document.body) {
  const path: { readonly el: Element; readonly name: string; readonly turn: number; readonly count: number }[] = [];
  for (let el: Element | null = control; el && el !== panel; el = el.parentElement) {
    const name = nameOf(el);
    const alike = alikeIn(el.parentElement, name);
    path.push({ el, name, turn: alike.indexOf(el), count: alike.length });
  }
  return (drawing = panel): E | null => {
    const kept = drawing === panel ? path.findIndex(({ el }) => el.isConnected) : -1;
    let at = path[kept]?.el ?? drawing;
    for (const { name, turn, count } of path.slice(0, kept < 0 ? path.length : kept).reverse()) {
      const alike = alikeIn(at, name);
      // When one of them has gone, nobody knows which.
      if (alike.length !== count) return null;
      at = alike[turn];
    }
    return at as E;
  };
}

/**
 * Hands a dialog's answer to the control that it was asked for. What that was redrawn as meanwhile does not hear of it, and
 * may stand for another pattern by now: whoever draws the panels reads them anew.
 */
export function deliver(control: Element | undefined, answer: () => void): void {
  const redrawn = control?.isConnected === false;
  answer();
  if (redrawn) document.dispatchEvent(new Event('answeredlate'));
}
