/** The audio thread's entry: renders what the player makes, fed by the engine worker over a port of its own. */
declare class AudioWorkletProcessor {
  readonly port: MessagePort;
}
declare function registerProcessor(name: string, processor: typeof AudioWorkletProcessor): void;

class PelmatraProcessor extends AudioWorkletProcessor {
  process(): boolean {
    return true;
  }
}

registerProcessor('pelmatra', PelmatraProcessor);
