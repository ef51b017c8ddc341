// What the engine and the page both speak. Everyone imports the vocabulary from here.

export * from './answers';
export * from './applicability';
export * from './at_rest';
export * from './attempt';
export * from './base64';
export * from './bounds';
export * from './bridge';
export * from './calls';
export * from './controls';
export * from './curves';
export * from './defaults';
export * from './devices';
export * from './edits';
export * from './frames';
export * from './ids';
export * from './limits';
export * from './modulators';
export * from './oscillators';
export * from './params';
export * from './records';
export * from './region';
export * from './scales';
export * from './sync';
export * from './tapers';
export * from './targets';
export * from './values';
