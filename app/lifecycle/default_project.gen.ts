/** The project that a fresh start opens with; null leaves it to the engine, which makes an empty one. */
export const PELMATRA_DEFAULT_PROJECT: Readonly<Record<string, unknown>> | null = null;
