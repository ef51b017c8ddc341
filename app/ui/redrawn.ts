// Panels are drawn anew while somebody still means a control in them: a finger that is down, the focus, a dialog whose
// answer is to come.

const isLabel = (el?: Element): boolean => el?.localName === 'label' || el?.className === 'knob-label';

/** What an element stands for. */
const idsOf = (el: Element): string => [el.id, ...Object.values((el as HTMLElement).dataset)].join('');

/** By what it stands for and what it is called. */
function nameOf(el: Element): string {
  const { localName, classList, children } = el;
  const called = el.matches('button, a, [role=option]') ? el : [children[0], children[1]].find(isLabel);
  return [localName, classList[0], idsOf(el), called?.textContent].join(' ');
}

const alikeIn = (parent: Element | null, name: string): Element[] =>
  [...(parent?.children ?? [])].filter((el) => nameOf(el) === name);

interface Place {
  readonly el: Element;
  readonly name: string;
  readonly turn: number;
  /** Of its like, which are told apart by their order. What has ids is not counted: there may be hundreds of rows. */
  readonly count: number | null;
}

function placeOf(el: Element): Place {
  const name = nameOf(el);
  if (idsOf(el)) return { el, name, turn: 0, count: null };
  const alike = alikeIn(el.parentElement, name);
  return { el, name, turn: alike.indexOf(el), count: alike.length };
}

/**
 * Remembers where a control stands in its panel. Answers what finds it from then on, however often that is redrawn: the
 * control itself while it is on the page, or what it was redrawn as, or null once it has gone. It also looks into a new
 * drawing of the panel that is not on the page yet.
 */
export function finderOf<E extends Element>(control: E, panel: Element = document.body) {
  const path: Place[] = [];
  for (let el: Element | null = control; el && el !== panel; el = el.parentElement) path.push(placeOf(el));
  return (drawing = panel): E | null => {
    const kept = drawing === panel ? path.findIndex(({ el }) => el.isConnected) : -1;
    let at: Element | undefined = path[kept]?.el ?? drawing;
    for (const { name, turn, count } of path.slice(0, kept < 0 ? path.length : kept).reverse()) {
      const alike: Element[] = alikeIn(at, name);
      // When one of them has gone, nobody knows which.
      at = alike.length === (count ?? alike.length) ? alike[turn] : undefined;
      if (!at) return null;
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
