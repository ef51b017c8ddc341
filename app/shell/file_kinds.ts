// What depends on nothing but a file's kind, and the one way a voice gets its name from a file.

export type FolderKind = (typeof FILE_FOLDER_KINDS)[number];

/** Compound, so that a file says on disk what it is. A report is plain text: every device can open and forward one. */
export const FILE_EXT = Object.freeze({
  project: '.pelmatra-project',
  kit: '.pelmatra-kit',
  voice: '.pelmatra-voice',
  pattern: '.pelmatra-pattern',
  report: '.txt',
});

export const FILE_MIME = Object.freeze({
  project: 'application/vnd.pelmatra.project',
  kit: 'application/vnd.pelmatra.kit',
  voice: 'application/vnd.pelmatra.voice',
  pattern: 'application/vnd.pelmatra.pattern',
  report: 'text/plain',
});

/** What a browser of the kind calls its files in the line that an empty folder shows. */
export const FILE_NOUN = Object.freeze({
  project: 'projects',
  kit: 'kits',
  voice: 'voices',
  pattern: 'patterns',
  report: 'reports',
});

/** The folder of the packaged presets that stands as the location's root in a browser of the kind. */
export const FILE_PRESETS = Object.freeze({
  project: 'Projects',
  kit: 'Kits',
  voice: 'Voices',
  pattern: 'Patterns',
  sample: 'Samples',
  wavetable: 'Wavetables',
});

/** Kinds whose browser remembers its last folder. Every export is one kind; wavetables open where samples did. */
export const FILE_FOLDER_KINDS = Object.freeze([
  'project',
  'pattern',
  'kit',
  'voice',
  'sample',
  'export',
  'report',
] as const);

/** A file name or path without its folders and voice extension; empty when that leaves nothing to call a voice. */
export function voiceNameFromFile(fileName: string | null | undefined): string {
  const name = (fileName ?? '').replace(/^.*[/\\]/s, '');
  const bare = name.toLowerCase().endsWith(FILE_EXT.voice) ? name.slice(0, -FILE_EXT.voice.length) : name;
  return bare.trim();
}
