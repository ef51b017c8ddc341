// What the engine clamps or refuses beyond, the versions of its documents, and a few short lists of choices.

/** Voices a track may hold. */
export const MAX_POLYPHONY = 64;
/** How far ahead of the music a MIDI timing trim may send. Later is not limited. */
export const MIDI_TRIM_MAX_EARLY_MS = 2000;
/** A kit reverb decay, in seconds, from which the tank sustains until a panic. */
export const REVERB_DECAY_ENDLESS = 60;
/** Curvature of the "exp" and "log" control tapers. */
export const CTRL_CURVE_K = 4;

export const PROJECT_SCHEMA_VERSION = 32;
/** Stands in the header of every project, kit, pattern and voice file. */
export const FILE_SCHEMA_VERSION = 35;

/** Tapers of a MIDI track's control knob. An absent or unknown one reads as "lin". */
export const CTRL_CURVE_IDS = ['lin', 'log', 'exp', 'geo'] as const;
export type CtrlCurve = (typeof CTRL_CURVE_IDS)[number];

/** What an incoming controller does to a value it does not match: take it at once, or wait until it passes it. */
export const CC_TAKEOVER_IDS = ['jump', 'pickup'] as const;
export type CcTakeover = (typeof CC_TAKEOVER_IDS)[number];

/** Who hears incoming MIDI: each track by its own settings, or the selected one alone. */
export const MIDI_IN_ROUTE_IDS = ['tracks', 'selected'] as const;
export type MidiInRoute = (typeof MIDI_IN_ROUTE_IDS)[number];
