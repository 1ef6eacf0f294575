/*
 * Checks how the level of a Windows sandbox is chosen for one run, out of what the run asks for
 * and what the shared `windowsSandbox` holds.
 */
import { afterEach, expect, test } from 'vitest';
import {
  chooseSandboxBackend,
  type WindowsSandboxChoice,
  windowsSandbox,
} from './sandbox-backends.ts';

afterEach(() => {
  // The setter also resets the status, the refusal and the error, so `mxc` does not leak into the
  // next case.
  windowsSandbox.elevated = false;
});

test.each<[string, WindowsSandboxChoice, string]>([
  ['what the computer has', {}, 'mxc'],
  ['what the computer has, where that is as good', { elevated: true }, 'mxc'],
  ['the restricted one on request', { elevated: false }, 'unelevated'],
  ['the one that it names', { sandboxBackend: 'elevated', elevated: false }, 'elevated'],
])('a run on Windows has %s', (_, choice, expected) => {
  windowsSandbox.backend = 'mxc';
  expect(chooseSandboxBackend(choice)).toBe(expected);
});
