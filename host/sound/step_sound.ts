/** A step's own sound as it runs, kept from one trigger to the next, and the strip its notes may have to themselves. */
import type { VoiceOverride } from '../../vocabulary/index';
import { Modulators, type Pulse } from './modulation/modulators';
import { SCOPE } from './modulation/program';
import type { StepProgram } from './program';
import type { Sound, Wavetable } from './samples';
import { move, SLOT, SLOT_COUNT, SLOT_STRIP } from './slots';
import { Strip } from './strip';
import type { Track } from './track';

export interface StepSound {
  readonly override: VoiceOverride;
  readonly program: StepProgram;
  readonly sounds: readonly (Sound | null)[];
  readonly tables: readonly (Wavetable | null)[];
  /** Modulators that no voice uses at the moment. */
  readonly mods: Modulators[];
  /** Whose level drives the compressor of its own strip, null for that strip itself. */
  key: Track | null;
}

/** 1 for what the strip plays: Level, Pan, sends, Pad FX and compressor with their choices and switches. */
const stripSlots = SLOT_STRIP.slice();
stripSlots.fill(1, SLOT.effect2, SLOT.effectSend);
for (const slot of [SLOT.effect2ReverbType, SLOT.effect2Sync, SLOT.padCompEnable]) stripSlots[slot] = 1;

const travel = new Float64Array(1);

export class StepStrip {
  readonly strip: Strip;
  readonly values = new Float64Array(SLOT_COUNT);
  sound: StepSound | null = null;
  startedAt = -1;
  /** Whether a voice that plays here is still held. */
  held = false;
  private readonly mods: Modulators;

  constructor(rate: number, track: number) {
    this.strip = new Strip(rate);
    this.mods = new Modulators(SCOPE.track, track);
  }

  start(sound: StepSound, pulse: Pulse, ordinal: number, velocity: number): void {
    if (this.strip.idle) this.strip.settle();
    this.sound = sound;
    this.startedAt = pulse.frame;
    this.strip.prepare(sound.program.values);
    this.mods.adopt(sound.program.mods);
    this.mods.start(pulse, ordinal, velocity, false);
  }

  /** `shared` are the track's values, for all that the step does not set itself. */
  control(shared: Float64Array, pulse: Pulse, frames: number): void {
    const { sound, values, mods } = this;
    if (sound === null) return;
    const { program } = sound;
    for (let slot = 0; slot < SLOT_COUNT; slot++) {
      values[slot] = program.own[slot] === 1 && stripSlots[slot] === 1 ? program.values[slot] : shared[slot];
    }
    if (program.mods.count === 0) return;
    if (!this.held) mods.letGo();
    mods.run(pulse, frames, null);
    const { routeSlots } = program.mods;
    for (let route = 0; route < routeSlots.length; route++) {
      const slot = routeSlots[route];
      if (SLOT_STRIP[slot] === 0) continue;
      travel[0] = 0;
      mods.addTravel(route, null, travel, 0);
      move(values, slot, travel, 0);
    }
  }
}
