// When a step or a note plays, counted in passes of its pattern: the texts are what is stored.

export const ALWAYS = 'always';
const CYCLE_MAX = 8;

/** Every first, second, … of so many passes, or every pass but that one. */
export const CONDITION_GROUPS: readonly { readonly label: string; readonly conditions: readonly string[] }[] =
  Array.from({ length: CYCLE_MAX - 1 }, (_, i) => {
    const cycle = i + 2;
    const plain = Array.from({ length: cycle }, (_, pass) => `${pass + 1} of ${cycle}`);
    return { label: `every ${cycle}`, conditions: [...plain, ...plain.map((condition) => `not ${condition}`)] };
  });
