// Stands in for concerns that are being built: a member that no concern has brought yet does nothing, and says so once.
// The compiler names every such member too. This file goes when it names none.

import { byId } from '../ui/html';
import { PelmatraApp } from './app';

const missed = new Set<string>();

function standIn(name: string): () => void {
  if (!missed.has(name)) console.info(`Not built yet: ${name}`);
  missed.add(name);
  return name === '_bindTransport' ? bindMenu : () => {};
}

function bindMenu(this: PelmatraApp): void {
  const menu = byId('app-menu')!;
  byId('app-menu-btn')!.addEventListener('click', (event) => {
    event.stopPropagation();
    if (menu.classList.contains('hidden')) this._renderAppMenu(menu);
    menu.classList.toggle('hidden');
  });
  document.addEventListener('click', (event) => {
    if (!menu.contains(event.target as Node)) menu.classList.add('hidden');
  });
}

Object.setPrototypeOf(
  PelmatraApp.prototype,
  new Proxy(Object.prototype, {
    get: (base, name) => (typeof name === 'string' && /^_[a-z]/.test(name) ? standIn(name) : Reflect.get(base, name)),
  }),
);
