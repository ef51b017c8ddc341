// Stands in for concerns that are being built: a member that no concern has brought yet does nothing, and says so once.
// The compiler names every such member too. This file goes when it names none.

import { PelmatraApp } from './app';

const missed = new Set<string>();

function standIn(name: string): () => void {
  if (!missed.has(name)) console.info(`Not built yet: ${name}`);
  missed.add(name);
  return () => {};
}

Object.setPrototypeOf(
  PelmatraApp.prototype,
  new Proxy(Object.prototype, {
    get: (base, name) => (typeof name === 'string' && /^_[a-z]/.test(name) ? standIn(name) : Reflect.get(base, name)),
  }),
);
