/** The engine's tables as the view reads them: the shared vocabulary itself, so the two cannot drift apart. */
export * from '../../vocabulary';
