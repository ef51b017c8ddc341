/**
 * What crosses between the page, the engine worker and back: one message a turn, whatever was said in that turn.
 * The view sees none of this; it calls `exec`.
 */
import type { Raised } from './at_rest';
import type { TrackId } from './ids';

/** `id` 0: nobody waits for an answer. */
export type Call = readonly [id: number, service: string, action: string, args: readonly unknown[]];

/** `answer` and `fault` settle a call; an `event` reaches a listener, which goes on listening. */
export type Answer = readonly [id: number, kind: 'answer' | 'fault' | 'event', value: unknown];

/** Work that only a page can do, ordered by the engine: `id` 0 when no reply is due. */
export type Order = readonly [id: number, name: string, args: readonly unknown[]];

/**
 * A MIDI message on its way to a device, with the frame of the stream on which it is heard, and the ms by which it comes
 * later than that. Null goes at once. Of a controller that something moves also what it leaves behind: no byte tells that.
 */
export type Departure = readonly [
  device: string,
  bytes: readonly number[],
  frame: number | null,
  late: number,
  raised?: Raised,
];

/**
 * One that has arrived, with its moment in ms since the epoch. Of a clock and what goes with it also the frame of the stream
 * that was heard just then.
 */
export type Arrival = readonly [
  device: string,
  status: number,
  first: number,
  second: number,
  at: number,
  heard?: number,
];

export interface ToEngine {
  readonly calls?: readonly Call[];
  /** Replies to orders: what was done, or the text of what went wrong. */
  readonly done?: readonly (readonly [id: number, value: unknown, fault: string | null])[];
  /** What the page noticed by itself: its name and what belongs to it. */
  readonly notices?: readonly (readonly [name: string, value: unknown])[];
}

export interface ToPage {
  readonly answers: readonly Answer[];
  readonly orders: readonly Order[];
}

/** A fault that nobody caught, as the engine keeps it and the view offers it for a report. */
export interface Incident {
  /** When it happened, in ms: the incident's key. */
  readonly at: number;
  readonly source: string;
  readonly kind: string;
  readonly message: string;
  readonly location: string;
  readonly thread: string;
  readonly trace: string;
  readonly activity: 'playing' | 'stopped' | '';
}

/** Where a page is not secure there is no audio thread, and what sounds are named by is missing too. */
export const INSECURE = 'Browsers give sound only over HTTPS or from localhost.';

/** A part of the app, or what comes with it, that is fetched only when it is asked for. */
export const UNFETCHED = 'This could not be fetched. Check the connection, then try again.';

/** Reasons of a save that failed about which the page has more to say than that. */
export const UNSAVED = {
  elsewhere: 'The project is open in another tab.',
  storageless: 'This browser keeps nothing for this page.',
  full: 'The storage is full.',
} as const;

/** The live project's file has come to this tab after it was another's, or is shown as that one left it. */
export interface LiveFileNews {
  /** Its newest state has taken the place of what stood here. */
  readonly taken: boolean;
  /** What stood here had changes of its own, which are among the copies now. */
  readonly copied: boolean;
}

/**
 * Why a project is kept aside: as it was before a recovery, changed in a tab that could not keep it, not readable, or too
 * much for the app to come to rest with.
 */
export type CopyKind = 'recovery' | 'tab' | 'unread' | 'restless';

/** How far a start has come: the project is about to be read, is there, and has been there for a while. */
export type StartPhase = 'begun' | 'in' | 'atRest';

/** On this line tabs ask each other who keeps the live project. */
export const FILE_LINE = 'pelmatra.live';
export interface FileTalk {
  readonly word: 'whose' | 'mine' | 'yours';
  /** Whose word it is: the same for a tab's engine and its page. */
  readonly name: number;
  readonly starting: boolean;
}

/** One file of a stem export: a track, or a place in whichever kit a row plays. */
export interface Stem {
  readonly pad?: TrackId;
  readonly lane?: number;
  readonly label: string;
}

/** How a step of an export went. */
export const OFFLINE_STATUS = { ok: 0, io: 1, noEngine: 2, cancelled: 3 } as const;
export type OfflineStatus = (typeof OFFLINE_STATUS)[keyof typeof OFFLINE_STATUS];
