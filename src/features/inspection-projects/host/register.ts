/** Writes what was found as a new project below Documents. */
import { mkdirSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { type Bridge, Refusal } from '../../../bridge/host/bridge.ts';
import { isJsonObject, wordsOf } from '../../../json.ts';
import { documentsFolder } from '../../../shell/folders.ts';
import { utcStamp } from '../../../stamp.ts';
import { MIN_FRAME_LENGTH } from '../../inspection/limits.ts';
import type { Telemetry } from '../../telemetry/host/telemetry.ts';
import { openWorkspace } from '../../workspace/host/active.ts';
import { leaveWorkspace } from '../../workspace/host/leaving.ts';
import { makeFolder } from '../../workspace/host/projects.ts';
import { refusalFor } from '../../workspace/host/text.ts';
import { sanitizeProjectFolderName } from '../../workspace/project-name.ts';
import {
  EDGE_PORT,
  inspectionProjectChannels,
  type RoboticsErScaffoldRequest,
  type Template,
} from '../channels.ts';
import { allowPack } from './allowed.ts';
import { buildScaffoldFiles, normalizeTemplate, playbookLabel } from './files.ts';

const PREFIXES: Readonly<Record<Template, string>> = {
  dashboard: 'dadazere-zi',
  ros2: 'dadazere-zi-ros2',
  edge: 'dadazere-zi-edge',
};

interface ProjectsHost {
  readonly bridge: Bridge;
  readonly telemetry: Pick<Telemetry, 'track'>;
}

/**
 * Answers the page's request in a fixed order: check the result, leave the open workspace, make
 * the folder, write the files and the picture, then open the folder. The paths that it returns are
 * those really written.
 */
export function registerInspectionProjects({ bridge, telemetry }: ProjectsHost): void {
  bridge.handle(
    inspectionProjectChannels.roboticsErScaffold,
    async (request, window) => {
      const { result } = request;
      if (!isJsonObject(result)) {
        throw new Refusal('Analyze a frame first, then create a project from that result.');
      }
      // Comes after the check, so a request without a result leaves the open workspace alone. It
      // stands outside the `try`, so its own errors are not reworded as trouble with the projects
      // folder.
      await leaveWorkspace(window);
      const playbook = wordsOf(request.playbook) || wordsOf(result.playbook) || 'custom';
      const template = normalizeTemplate(request.template);
      const frame = frameOf(request);
      const parent = join(documentsFolder(), 'QAV-Projects');
      try {
        const name = sanitizeProjectFolderName(`${PREFIXES[template]}-${playbook}-${utcStamp()}`);
        const tooMany = 'Could not allocate a unique project folder name.';
        const folderPath = makeFolder(join(parent, name), 49, tooMany);
        // Read from the path that `makeFolder` gives back rather than from `name`, so the files
        // are filled with the name of the folder that exists.
        const folderName = basename(folderPath);
        const files = buildScaffoldFiles({
          result,
          playbook,
          folderName,
          template,
          hasFrame: frame !== undefined,
          frameExt: frame?.extension,
          plantName: request.plant_name || request.plantName,
          taskPlan: request.task_plan,
        });
        for (const { path, content } of files) write(join(folderPath, path), content);
        const written = files.map(({ path }) => path);
        // Must match the address that `buildScaffoldFiles` puts into the pages, which is why both
        // use the same extension: a PNG is "assets/frame.png" in both.
        const framePath = frame ? `assets/frame.${frame.extension}` : '';
        // The picture is bytes and not a filled text, so it is written apart from `files` and
        // added to the list by hand.
        if (frame) {
          write(join(folderPath, framePath), frame.bytes);
          written.push(framePath);
        }
        // The start commands of an edge pack are agreed to before its folder opens; the other
        // templates get no such entry.
        if (template === 'edge') allowPack(folderPath);
        openWorkspace(folderPath, { by: window });
        // Not awaited, so the page's answer does not wait for it.
        void telemetry.track('robotics_er.scaffold', {
          playbook,
          template,
          files: written.length,
          has_frame: frame !== undefined,
        });
        // `framePath` stays empty without a picture; joined without that test, it would be the
        // folder itself.
        return {
          folderPath,
          folderName,
          template,
          indexHtmlPath: join(folderPath, 'index.html'),
          framePath: framePath && join(folderPath, framePath),
          written,
          playbookLabel: playbookLabel(playbook),
          edgePort: template === 'edge' ? EDGE_PORT : null,
        };
      } catch (error) {
        throw refusalFor(error, parent);
      }
    },
    'Could not create Dadazere-ZI project.',
  );
}

/**
 * Makes missing parent folders first, as paths like "assets/frame.png" need them. Shell scripts
 * are created executable; the mode has no effect on a file that already exists.
 */
function write(file: string, content: string | Uint8Array): void {
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, content, { mode: file.endsWith('.sh') ? 0o755 : 0o644 });
}

/**
 * The picture as bytes with its extension, or undefined when the text is missing or too short to
 * be one; the project is then made without it.
 */
function frameOf({ image_base64, image_mime_type }: RoboticsErScaffoldRequest) {
  const text = wordsOf(image_base64).replace(/\s+/g, '');
  if (text.length < MIN_FRAME_LENGTH) return undefined;
  const type = wordsOf(image_mime_type).toLowerCase();
  // "image/png" gives "png". JPEG, an unknown type and a missing type all give "jpg".
  const extension = ['png', 'webp', 'gif'].find((kind) => type.includes(kind)) ?? 'jpg';
  return { extension, bytes: Buffer.from(text, 'base64') };
}
