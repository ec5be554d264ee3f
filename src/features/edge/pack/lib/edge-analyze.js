/** Has a picture looked at: by the platform, or by the Gemini API with the plant's own key. It never asks for motion. */
const { hideAddresses, jsonOf, post } = require('./edge-requests.js');
const { isRecord, readSafety } = require('./edge-safety.js');

const DEFAULT_MODEL = 'gemini-dadazere-zi-2-preview';
const FALLBACK_MODEL = 'gemini-2.5-flash';
const GEMINI_API = process.env.GEMINI_API_URL || 'https://generativelanguage.googleapis.com/v1beta';

const LIMITS = { limitMs: 60_000, most: 4_000_000 };

const HINTS = {
  __proto__: null,
  gauges: 'Read gauge values; flag out-of-band readings.',
  inventory: 'Count boxes/items; note missing or misplaced inventory.',
  safety: 'Check PPE, blocked paths, spills, and proximity hazards.',
  custom: 'Follow operator context in the prompt.',
};

const trimmed = (value) => String(value ?? '').trim();

/** Gives `{ ok: true, result, model, raw_text, key_source }` or `{ ok: false, message }`; never fails. */
async function analyzeFrame(options) {
  const question = {
    image: trimmed(options.imageBase64).replace(/\s+/g, ''),
    mimeType: options.mimeType || 'image/jpeg',
    playbook: options.playbook || 'safety',
    prompt: trimmed(options.prompt),
    plantName: trimmed(options.plantName),
  };
  const { GEMINI_API_KEY, QAV_GEMINI_API_KEY } = process.env;
  const key = trimmed(options.geminiApiKey || GEMINI_API_KEY || QAV_GEMINI_API_KEY);
  // Who refuses a key likes to repeat it.
  const refuse = (text) => ({
    ok: false,
    message: hideAddresses(key ? text.replaceAll(key, '…') : text, 'address'),
  });

  if (question.image.length < 32) return refuse('Image data required');
  const proxy = trimmed(options.qavAnalyzeUrl);
  if (proxy) return askPlatform(proxy, question, key).catch(({ message }) => refuse(message));
  if (!key) return refuse('Set GEMINI_API_KEY on the edge host or qavAnalyzeUrl in edge/config.json');

  let problem = 'Analyze failed';
  for (const model of new Set([trimmed(options.model) || DEFAULT_MODEL, FALLBACK_MODEL])) {
    try {
      return await askModel(model, question, key);
    } catch (error) {
      problem = error.message;
    }
  }
  return refuse(problem);
}

async function askPlatform(address, { image, mimeType, playbook, prompt, plantName }, key) {
  const question = {
    image_base64: image,
    image_mime_type: mimeType,
    playbook,
    prompt,
    plant_name: plantName,
    ...(key && { gemini_api_key: key }),
  };
  const reply = await post(address, question, LIMITS);
  const answer = jsonOf(reply);
  // A page that came in place of an answer has not looked at the picture.
  if (!reply.ok || !isRecord(answer) || answer.ok === false) {
    throw new Error(trimmed(answer?.message) || `QAV analyze HTTP ${reply.status}`);
  }
  if (!isRecord(answer.result)) throw new Error('QAV analyze has answered without a result');
  return {
    ok: true,
    result: withReadableSafety(answer.result),
    model: answer.model || DEFAULT_MODEL,
    raw_text: answer.raw_text || '',
    key_source: answer.key_source || 'platform',
  };
}

async function askModel(model, { image, mimeType, playbook, prompt, plantName }, key) {
  const instruction = [
    'You are QAV Dadazere-ZI on an edge gateway camera worker.',
    `Plant: ${plantName || 'the site'}.`,
    'Return ONLY valid JSON with keys: summary (string), safety ({status: compliant|watch|hazard, hazards: string[]}), readings (array), objects (array with label, point [y,x] 0-1000, confidence).',
    'No motor commands or robot SDK output.',
  ].join(' ');
  const hint = HINTS[playbook.toLowerCase()] ?? HINTS.safety;
  const request = [
    `Playbook: ${playbook}. ${hint}`,
    plantName && `Plant/site: ${plantName}.`,
    prompt && `Operator note: ${prompt}`,
    'Analyze this camera frame.',
  ];
  const reply = await post(
    `${GEMINI_API}/models/${encodeURIComponent(model)}:generateContent`,
    {
      systemInstruction: { parts: [{ text: instruction }] },
      contents: [
        {
          role: 'user',
          parts: [
            { inline_data: { mime_type: mimeType, data: image } },
            { text: request.filter(Boolean).join('\n') },
          ],
        },
      ],
      generationConfig: { temperature: 0.2, maxOutputTokens: 4096, responseMimeType: 'application/json' },
    },
    { headers: { 'x-goog-api-key': key }, ...LIMITS },
  );
  if (!reply.ok) {
    throw new Error(`${model}: HTTP ${reply.status} ${reply.body.toString('utf8').slice(0, 200)}`);
  }
  const text = textOf(jsonOf(reply));
  if (!text) throw new Error(`${model}: empty response`);
  return {
    ok: true,
    result: parseResultJson(text, playbook, plantName),
    model,
    raw_text: text,
    key_source: 'edge',
  };
}

/** What shows and forwards it needs no eye for what models write. */
const withReadableSafety = (record) => ({
  ...record,
  safety: { ...(isRecord(record.safety) && record.safety), ...readSafety(record.safety) },
});

const listOf = (value) => (Array.isArray(value) ? value : []);

const textOf = (answer) =>
  listOf(answer?.candidates)
    .flatMap((candidate) => listOf(candidate?.content?.parts))
    .map((part) => (typeof part?.text === 'string' ? part.text : ''))
    .join('')
    .trim();

/** What a model has written, as the record of an inspection. Words that are no record become its summary. */
function parseResultJson(text, playbook, plantName) {
  let record;
  try {
    const parsed = JSON.parse(/\{[\s\S]*\}/.exec(text)?.[0] ?? text);
    record = isRecord(parsed) ? parsed : {};
  } catch {
    record = { summary: text.trim().slice(0, 500), readings: [], objects: [] };
  }
  return {
    ...withReadableSafety(record),
    playbook: record.playbook || playbook || 'safety',
    ...(plantName && { plant_name: plantName }),
    schema_version: record.schema_version || '1.1',
    edge_camera: true,
  };
}

module.exports = { analyzeFrame, DEFAULT_MODEL, parseResultJson };
