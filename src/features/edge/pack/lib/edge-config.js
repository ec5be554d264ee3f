/** The gateway's settings. Each comes from the environment, else from edge/config.json, else from the example beside it. */
const { join } = require('node:path');
const { readJson } = require('./edge-files.js');

/** By name: the default, and the environment variable that comes before both files. */
const SETTINGS = {
  port: [3860, 'PORT'],
  plantWebhookUrl: ['', 'PLANT_WEBHOOK_URL'],
  vlaWebhookUrl: ['', 'VLA_WEBHOOK_URL'],
  qavAnalyzeUrl: ['', 'QAV_ANALYZE_URL'],
  geminiApiKeyEnv: ['GEMINI_API_KEY'],
  roboticsErModel: ['gemini-dadazere-zi-2-preview'],
  gatewayId: ['gateway-local', 'QAV_GATEWAY_ID'],
  opvWebhookUrl: ['', 'OPV_WEBHOOK_URL'],
  qavKpiUrl: ['', 'QAV_KPI_URL'],
  kpiExportIntervalSec: [300, 'KPI_EXPORT_INTERVAL_SEC'],
  fleetPollSec: [60, 'FLEET_POLL_SEC'],
};

/** Read anew each time: most changes need no restart. */
function readConfig(rootDir) {
  const files = ['config.json', 'config.example.json'].map(
    (name) => readJson(join(rootDir, 'edge', name)) ?? {},
  );
  const config = { cameraWatchEnabled: files.every((file) => file.cameraWatchEnabled !== false) };
  for (const [name, [byDefault, variable]] of Object.entries(SETTINGS)) {
    const given = [process.env[variable], ...files.map((file) => file[name])].map((value) =>
      typeof value === 'string' ? value.trim() : value,
    );
    // What is empty, zero or false leaves it to the next.
    const value = given.find(Boolean) ?? byDefault;
    config[name] = typeof byDefault === 'number' ? Number(value) || byDefault : String(value);
  }
  if (!Number.isInteger(config.port) || config.port < 1 || config.port > 65_535) config.port = 3860;
  return config;
}

const LONGEST_MS = 2 ** 31 - 1;

/** The time between two rounds, in ms. A timer takes a longer one for none at all. */
const periodOf = (seconds, byDefault, least) =>
  Math.min(Math.max(Number(seconds) || byDefault, least) * 1000, LONGEST_MS);

module.exports = { periodOf, readConfig };
