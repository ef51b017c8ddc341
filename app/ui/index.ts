// Everything that screens are built of: elements, listeners, dialogs, controls, and the view's tables.

export * from './app_tables';
export * from './ctrl_address';
export * from './ctrl_row';
export * from './curve_dialogs';
export * from './curve_editor';
export type { CurveNode, PlainPoint } from './curve_geometry';
export * from './detents';
export * from './dialog';
export * from './event_manager';
export * from './focus';
export * from './html';
export * from './knob';
export * from './list_reorder';
export * from './number_field';
export * from './pointers';
export * from './range_input';
export * from './redrawn';
export * from './select_button';
export * from './speaker';
export * from './value_dialog';
