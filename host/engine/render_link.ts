/** The engine's line to the render worker, which starts with its first job and again after it has broken off. */
import { UNFETCHED } from '../../vocabulary';
import renderUrl from '../render/worker.ts?worker&url';
import type { Ask, JobName, Jobs, Told } from '../sound/studio';
import { FileTrouble } from './files/file_store';

interface Waiting {
  done(value: unknown): void;
  failed(error: Error): void;
}

/** Jobs that play the project's sounds. */
const PLAYING: ReadonlySet<JobName> = new Set<JobName>(['previewRender', 'previewOscs', 'measureVoiceLevel', 'open']);

/** The worker's script. When it is first needed the network may have gone, so it is fetched ahead and kept. */
let script = renderUrl;

export async function fetchAhead(): Promise<void> {
  const answer = await fetch(renderUrl);
  if (answer.ok) script = URL.createObjectURL(await answer.blob());
}

export class RenderLink {
  /** Tells a worker that has just started what it has to know before its first job. */
  onStart: () => void = () => {};
  /** Answers once the worker knows where all sounds lie that the project plays. */
  soundsKnown: () => Promise<unknown> = async () => {};
  private worker: Worker | null = null;
  private ended = false;
  private readonly waiting = new Map<number, Waiting>();
  private last = 0;

  ask<N extends JobName>(name: N, ...args: Parameters<Jobs[N]>): Promise<Awaited<ReturnType<Jobs[N]>>> {
    return new Promise((done, failed) => {
      const begin = () => {
        // Whoever was at work when it ended may still have asked for more.
        if (this.ended) return;
        const worker = this.worker ?? this.start();
        const id = ++this.last;
        this.waiting.set(id, { done: done as (value: unknown) => void, failed });
        worker.postMessage([id, name, args] satisfies Ask);
      };
      if (PLAYING.has(name)) void this.soundsKnown().then(begin);
      else begin();
    });
  }

  /** For good: what has not been answered by now never will be. */
  end(): void {
    this.ended = true;
    this.worker?.terminate();
    this.worker = null;
    this.waiting.clear();
  }

  private start(): Worker {
    const worker = new Worker(script, { type: 'module', name: 'render' });
    worker.onmessage = ({ data: [id, value, fault] }: MessageEvent<Told>) => {
      const waiting = this.waiting.get(id);
      this.waiting.delete(id);
      if (fault === null) waiting?.done(value);
      else waiting?.failed(new Error(fault));
    };
    worker.onerror = ({ message }) => {
      worker.terminate();
      this.worker = null;
      const waiting = [...this.waiting.values()];
      this.waiting.clear();
      for (const { failed } of waiting) failed(message ? new Error(message) : new FileTrouble('IO', UNFETCHED));
    };
    this.worker = worker;
    this.onStart();
    return worker;
  }
}
