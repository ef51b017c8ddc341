/** In the served page each action of the engine that answers does so in its own shape; the others raise no error. */
import { expect, test } from 'vitest';
import type { CallName } from '../../vocabulary';
import { ACTIONS, callAction } from '../actions';
import { openApp } from '../app';

test('the engine takes every action and answers it in its own shape', async () => {
  const { page, errors } = await openApp();
  await page.waitForFunction(() => 'AudioEnginePlugin' in globalThis);
  const wrong: string[] = [];
  for (const action of Object.keys(ACTIONS) as CallName[]) {
    const answer = await callAction(page, action).catch((error: Error) => error);
    if (answer instanceof Error || !ACTIONS[action].fits(answer)) wrong.push(`${action}: ${show(answer)}`);
  }
  expect(wrong).toEqual([]);
  // Faults of fired calls come back in a later turn: an answered call behind them has seen them all.
  await callAction(page, 'generation');
  expect(errors).toEqual([]);
});

const show = (answer: unknown): string => (answer instanceof Error ? answer.message : JSON.stringify(answer));
