/*
 * Compares Curve with the vocabulary's curveValueAt at 101 places from 0 to 1.
 */
import { expect, test } from 'vitest';
import { type CurvePoint, curveValueAt } from '../../../vocabulary/index';
import { Curve } from './curve';

test('a curve sounds as it is drawn, bends, jumps and ends included', () => {
  const points: CurvePoint[] = [
    { t: 0.1, v: 0.2, b: 0.7 },
    { t: 0.3, v: 1, b: -0.96 },
    { t: 0.5, v: 0, b: 0 },
    { t: 0.5, v: 0.6, b: 5 },
    { t: 0.9, v: 0.4, b: 0 },
  ];
  const io = new Float64Array(1);
  // The full curve, a single point and no points at all; for the last, where there may be no value
  // to compare, Curve must read 0.
  for (const drawn of [points, points.slice(0, 1), []]) {
    const curve = new Curve(drawn);
    for (let n = 0; n <= 100; n++) {
      io[0] = n / 100;
      curve.readAt(io, 0);
      expect(io[0], `${drawn.length} points at ${n / 100}`).toBeCloseTo(curveValueAt(drawn, n / 100) ?? 0, 12);
    }
  }
});
