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

/** An answer may come late. To a call or an order that has none, whatever was done is one. */
export type Soon<T> = undefined extends T ? unknown : T | Promise<T>;

/** Work that only a page can do, ordered by the engine: `id` 0 when no reply is due. */
export type Order = readonly [id: number, name: OrderName, args: readonly unknown[]];

/**
 * MIDI messages that belong together, as the number of a parameter and its value do, on their way to a device: with the
 * frame of the stream on which they are heard, and the ms by which they come later than that. Null goes at once. Also what
 * they leave behind, where no byte tells that: which note has a key down, or where a moved controller rests.
 */
export type Departure = readonly [
  device: string,
  messages: readonly (readonly number[])[],
  frame: number | null,
  late: number,
  raised?: Raised | null,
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
  readonly notices?: readonly (readonly [name: NoticeName, value: unknown])[];
}

export interface ToPage {
  readonly answers: readonly Answer[];
  readonly orders: readonly Order[];
}

/** The sound stream that the engine wishes for. */
export interface StreamWish {
  readonly latency: 'balanced' | 'interactive' | 'playback' | number;
  /** 0 leaves the rate to the browser. */
  readonly rate: number;
  /** The browser's id of the output, "" for the system's default. */
  readonly output: string;
  /** The picked output is not there: the music runs on unheard. */
  readonly silent: boolean;
}

/** The stream as the browser runs it. */
export interface StreamFacts {
  readonly state: string;
  /** In seconds. */
  readonly baseLatency: number;
  readonly outputLatency: number;
  readonly channels: number;
}

/** Where sound can go, by the browser's id. */
export interface Output {
  readonly key: string;
  readonly name: string;
}

/** All MIDI ports of one name and maker. */
export interface PortDevice {
  readonly name: string;
  readonly manufacturer: string;
  readonly inputs: number;
  readonly outputs: number;
  /** Another program holds the port to send to. */
  readonly blocked: boolean;
}

export type MediaKey = 'play' | 'pause' | 'stop';

/** A problem report on its way out. */
export interface Delivery<File> {
  readonly mode: 'share' | 'email';
  readonly text: string;
  /** The project as a file, where the user sends it along. */
  readonly project: File | null;
}

/**
 * Every order: its name, what the engine hands over, and the reply. The engine's door and the page's ports are both held
 * to these rows. `Blob` and `File` are the browser's: the vocabulary knows none.
 */
export interface Orders<Blob, File> {
  /** So many starts in a row have broken off if this one does: none once it has come to rest. */
  countStarts(broken: number): void;
  /** Another tab has the project: this one ends. */
  passedOn(): void;
  keepStorage(): void;

  /** Replies with the stream's rate, 0 when there is none. */
  openStream(wish: StreamWish): number;
  closeStream(): void;
  pauseStream(): void;
  resumeStream(): void;
  listOutputs(): readonly Output[];
  routeStream(output: string): void;
  muteStream(silent: boolean): void;

  wantMidi(): void;
  openMidi(inputs: readonly string[], outputs: readonly string[]): void;
  retryMidi(): void;
  sendMidi(departures: readonly Departure[]): void;

  showMedia(title: string, state: 'none' | 'paused' | 'playing', silence: Blob): void;
  screenFacts(): string;
  /** False when nothing took it, null when the user has left the share sheet. */
  deliverReport(delivery: Delivery<File>): boolean | null;
}
export type OrderName = keyof Orders<unknown, unknown>;

/** Every notice of the page: its name and what belongs to it. Both ends are held to these rows as well. */
export interface Notices<File, MessagePort> {
  /** What the page knows of the run before, and where it stands. */
  start: {
    readonly cleanEnd: boolean;
    readonly brokenStarts: number;
    readonly base: string;
  };
  hidden: null;
  shown: null;
  /** A file that the app was opened with, or why it could not be read. */
  openedWith: File | string;

  audioThread: MessagePort;
  streamFacts: StreamFacts;
  /** What the audio thread ended with. */
  streamFault: string;
  outputs: readonly Output[];

  midiDevices: readonly PortDevice[];
  midiIn: Arrival;
  mediaKey: MediaKey;
}
export type NoticeName = keyof Notices<unknown, unknown>;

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
  storageless: 'This browser keeps nothing for this page.',
  full: 'The storage is full.',
} as const;

/**
 * Why a project is kept aside: as it was before a recovery, changed in a tab that could not keep it, not readable, or too
 * much for the app to come to rest with.
 */
export type CopyKind = 'recovery' | 'tab' | 'unread' | 'restless';

/** Held by a tab that plays, records or writes a file. */
export const BUSY_LOCK = 'pelmatra.busy';

/** One file of a stem export: a track, or a place in whichever kit a row plays. */
export interface Stem {
  readonly pad?: TrackId;
  readonly lane?: number;
  readonly label: string;
}

/** How a step of an export went. */
export const OFFLINE_STATUS = { ok: 0, io: 1, noEngine: 2, cancelled: 3 } as const;
export type OfflineStatus = (typeof OFFLINE_STATUS)[keyof typeof OFFLINE_STATUS];
