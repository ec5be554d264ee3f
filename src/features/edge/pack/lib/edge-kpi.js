/** The plant's figures, as other systems take them over. */

const numberOf = (value) => (Number.isFinite(value) ? value : 0);

/** How many cameras are in which state. One that has failed since its last look counts as unknown. */
function countSafety(cameras) {
  const counts = { hazard: 0, watch: 0, compliant: 0, unknown: 0 };
  for (const { safety, lastSafety, last_safety } of cameras) {
    // The first of the three names with a value counts, so a current `safety` goes before the
    // remembered ones.
    const status = String(safety || lastSafety || last_safety || 'unknown').toLowerCase();
    // `Hazard` counts as `hazard`, and a word outside the four, such as `danger`, as `unknown`.
    // `hasOwn` also keeps `constructor` from being counted as a state.
    counts[Object.hasOwn(counts, status) ? status : 'unknown']++;
  }
  return counts;
}

function buildKpiSnapshot({
  plantName,
  gatewayId,
  deployVersion,
  uptimeSec,
  telemetry,
  cameraWatch,
  latest,
  fleetRollup,
}) {
  // Without a camera watch the lists are empty and the counts 0, so the snapshot keeps its shape.
  const cameras = cameraWatch?.cameras ?? [];
  const safety = countSafety(cameras);
  // Other systems read these names, so a renamed field breaks them. Unknown cameras have no figure
  // of their own: of 5 cameras with 1 hazard, 0 watch and 2 compliant, the remaining 2 are
  // unknown.
  return {
    schema_version: '1.0',
    kind: 'robotics_er_kpi',
    plant_name: plantName,
    gateway_id: gatewayId || 'gateway-local',
    ts: new Date().toISOString(),
    deploy_version: deployVersion || '0.1.0',
    metrics: {
      uptime_sec: numberOf(uptimeSec),
      inspect_count: numberOf(telemetry?.inspectCount),
      camera_ticks: numberOf(telemetry?.cameraTicks),
      forward_ok: numberOf(telemetry?.forwardOk),
      forward_fail: numberOf(telemetry?.forwardFail),
      camera_count: cameras.length,
      safety_hazard: safety.hazard,
      safety_watch: safety.watch,
      safety_compliant: safety.compliant,
      motion_skips: cameras.reduce((sum, { motionSkips }) => sum + numberOf(motionSkips), 0),
    },
    cameras: cameras.map((camera) => ({
      id: camera.id,
      name: camera.name || camera.id,
      trigger_mode: camera.triggerMode || 'interval',
      last_safety: camera.lastSafety ?? null,
      tick_count: numberOf(camera.tickCount),
      motion_skips: numberOf(camera.motionSkips),
      last_error: camera.lastError ?? null,
    })),
    latest_summary: String(latest?.summary ?? '').slice(0, 500),
    latest_safety: latest?.safety ?? null,
    fleet: fleetRollup ?? null,
  };
}

module.exports = { buildKpiSnapshot, countSafety };
