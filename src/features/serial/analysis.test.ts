/*
 * Feeds the analysis two short logs: a boot with one telemetry tick, which must not read as a
 * fault, and a lone NACK, which must.
 */
import { expect, test } from 'vitest';
import { buildVirtualIotDeviceLocalAnalysis } from './analysis.ts';

test('the local analysis names what the log shows, and no fault before there is one', () => {
  const before = buildVirtualIotDeviceLocalAnalysis('rst:0x1 (POWERON_RESET)\r\n[D][telemetry] tick=1');
  expect(before).toContain('Boot completed');
  expect(before).toContain('holds no hard fault yet');
  expect(before).not.toContain('MQTT broker');
  expect(buildVirtualIotDeviceLocalAnalysis('E i2c: NACK')).toContain('I2C bus fault');
});
