/** What the engine's answers become. A wrong shape is a fault, never a 0 or an empty list for want of an answer. */
import { b64ToBytes, type Json } from '../../vocabulary';
import { malformed, type Reader } from './call';

export const asSent = <T>(_: string, answer: T): T => answer;

/** Nobody reads the answer: that it came is the answer. */
export const done = (): void => {};

/** A whole number, which may come as decimal text where it can pass 32 bits; anything else is not a number. */
export function answerInt(answer: unknown): number {
  if (typeof answer === 'number') return answer;
  return typeof answer === 'string' && /^-?\d+$/.test(answer) ? Number(answer) : Number.NaN;
}

export const intAnswer: Reader<number> = (action, answer) => {
  const value = answerInt(answer);
  if (!Number.isInteger(value)) throw malformed(action, answer);
  return value;
};

/** A record or list that comes as JSON text. */
export function json<T>(action: string, answer: Json<T>): T {
  if (typeof answer !== 'string') throw malformed(action, answer);
  return JSON.parse(answer);
}

/** Floats that come as base64 text; engine and view share one byte order. */
export function floats(action: string, answer: unknown): Float32Array<ArrayBuffer> {
  if (answer !== undefined && answer !== null && typeof answer !== 'string') throw malformed(action, answer);
  const bytes = b64ToBytes(answer);
  if (bytes.length % 4) throw malformed(action, bytes.length);
  return new Float32Array(bytes.buffer);
}
