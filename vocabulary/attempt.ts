/** For what may be refused at any time, as a browser's storage is. `failed` hears why the answer is null. */
export function attempt<T>(work: () => T, failed?: (error: unknown) => void): T | null {
  try {
    return work();
  } catch (error) {
    failed?.(error);
    return null;
  }
}
