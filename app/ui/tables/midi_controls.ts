// What the MIDI screens offer, and the saved form of a track's control knob.

import {
  CC_TAKEOVER_IDS,
  type CcControl,
  type CcTakeover,
  CTRL_CURVE_IDS,
  type CtrlCurve,
  MIDI_IN_ROUTE_IDS,
  type MidiInRoute,
} from '../../engine/tables.gen';
import { checkWords } from './coverage';

const CC_TAKEOVER_LABELS: Readonly<Record<CcTakeover, string>> = { jump: 'Jump', pickup: 'Pick-up' };

const MIDI_IN_ROUTE_LABELS: Readonly<Record<MidiInRoute, string>> = {
  tracks: 'Route based on track settings',
  selected: 'Route to selected track only',
};

export const CTRL_CURVE_LABELS: Readonly<Record<CtrlCurve, string>> = {
  lin: 'Linear',
  log: 'Logarithmic',
  exp: 'Exponential',
  geo: 'Geometric',
};

/** The ids in the engine's order, each with its word. */
function labelled<Id extends string>(
  ids: readonly Id[],
  labels: Readonly<Record<Id, string>>,
  lead: string,
  what: string,
): readonly (readonly [id: Id, label: string])[] {
  checkWords(lead, labels, ids, 'No label for: ', `Label for unknown ${what}: `);
  return ids.map((id) => [id, labels[id]] as const);
}

export const CC_TAKEOVER_MODES = labelled(
  CC_TAKEOVER_IDS,
  CC_TAKEOVER_LABELS,
  "CC_TAKEOVER_LABELS is out of step with the engine's takeover modes (tables.gen, CcTakeover)",
  'mode',
);
export const MIDI_IN_ROUTES = labelled(
  MIDI_IN_ROUTE_IDS,
  MIDI_IN_ROUTE_LABELS,
  "MIDI_IN_ROUTE_LABELS is out of step with the engine's input routes (tables.gen, MidiInRoute)",
  'route',
);
const CTRL_CURVE_OPTIONS = labelled(
  CTRL_CURVE_IDS,
  CTRL_CURVE_LABELS,
  "CTRL_CURVE_LABELS is out of step with the engine's tapers (tables.gen, CtrlCurve)",
  'taper',
);
/** Tapers in the order the dialogs offer them. */
export const CTRL_CURVES: readonly CtrlCurve[] = CTRL_CURVE_OPTIONS.map(([id]) => id);

/** A control knob with only what differs from a plain controller over its whole range. */
export function ccControlToSave(c: Omit<CcControl, 'id'>): Omit<CcControl, 'id'> {
  return {
    ccNum: c.ccNum,
    value: c.value,
    ...(c.name && { name: c.name }),
    ...(c.kind && c.kind !== 'cc' && { kind: c.kind }),
    ...(c.inputCc != null && { inputCc: c.inputCc }),
    ...(c.inputKind && { inputKind: c.inputKind }),
    ...(c.min != null && { min: c.min }),
    ...(c.max != null && { max: c.max }),
    ...(c.curve && c.curve !== 'lin' && { curve: c.curve }),
  };
}
