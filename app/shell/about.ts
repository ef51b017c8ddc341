/** Where mail to the maker goes, from the build's setting of that name. Without one, nothing invites to write. */
export const ABOUT_EMAIL: string = import.meta.env.ABOUT_EMAIL ?? '';

/** Headings and paragraphs, in the order they are read. For reading only: nothing asks to accept them. */
export const ABOUT_TERMS: readonly (readonly [heading: string, paragraph: string])[] = [
  [
    'Using Pelmatra',
    'You may use Pelmatra free of charge, at home, on stage and in paid work. Please do not sell it, and do not pass ' +
      'changed copies off as the original.',
  ],
  [
    'Your music',
    'Everything you make with Pelmatra is yours. The presets, kits and wavetables that come with it may be used in ' +
      'your music without asking and without credit, released or not. Only passing them on by themselves, as a ' +
      'collection of sounds, is not allowed.',
  ],
  [
    'Beta software',
    'Pelmatra is still being built. Things will change, and some will break. Save your projects to files from time ' +
      'to time, and keep copies of what matters to you.',
  ],
  [
    'No warranty',
    'Pelmatra comes as it is. There is no promise that it works without faults or fits a certain purpose, and its ' +
      'maker is not liable for lost work or any other damage, as far as the law allows.',
  ],
  [
    'Privacy',
    'Your projects, recordings and settings stay on your device. Pelmatra has no accounts and no advertising, and it ' +
      'does not track you. A problem report leaves your device only when you send it, and you can read it first.',
  ],
  [
    ABOUT_EMAIL ? 'Changes and contact' : 'Changes',
    'These terms may change with a new version; the ones you find here are those that count.' +
      (ABOUT_EMAIL && ` Questions and ideas are welcome at ${ABOUT_EMAIL}.`),
  ],
];
