/** What the page asks of the host about imported business data. */
import { push, request } from '../../bridge/channel.ts';
import type { DatasetFormat } from './analysis.ts';
import type { Answers } from './columns.ts';
import type { Summary } from './summary.ts';

/** What is kept beside the file of a dataset. */
export interface EnterpriseDatasetManifest {
  readonly id: string;
  readonly name: string;
  readonly originalName: string;
  readonly format: string;
  readonly module: string;
  /** ISO 8601. */
  readonly importedAt: string;
  /** Null where nobody can tell. */
  readonly rowCount: number | null;
  readonly columns: readonly string[];
  readonly sizeBytes: number;
  readonly storedPath: string;
  readonly sourceHint: string;
  readonly parseWarning: string | null;
  /** What the person has said about its figures. */
  readonly answers?: Answers;
}

export interface BridgeInfo {
  readonly rootPath: string;
  readonly documentsPath: string;
  readonly platform: string;
  /** The newest first. */
  readonly datasets: readonly EnterpriseDatasetManifest[];
  readonly supportedFormats: readonly DatasetFormat[];
  readonly demoPackDir: string;
  readonly demoPackExists: boolean;
}

/** A file that the person has chosen and not imported yet. */
export interface PickedFile {
  readonly filePath: string;
  readonly fileName: string;
  readonly format: DatasetFormat;
  readonly columns: readonly string[];
  readonly previewRows: readonly unknown[];
  /** Why it will show no rows, and what helps; or how it is read where that is not plain. */
  readonly warning: string;
}

/** A piece of a file that was dropped on the page. */
export interface DroppedPiece {
  readonly name: string;
  /** Base64. */
  readonly data: string;
  readonly isFirst: boolean;
  readonly isLast: boolean;
}

export interface ImportRequest {
  readonly filePath: string;
  readonly name?: string;
  readonly module?: string;
  readonly sourceHint?: string;
  /** The dataset in whose place it comes. */
  readonly replaces?: string;
}

export interface DatasetPreview {
  readonly manifest: EnterpriseDatasetManifest;
  readonly previewRows: readonly unknown[];
  /** What all rows say; null where they cannot be read. */
  readonly summary: Summary | null;
}

export interface DemoPackResult {
  readonly packDir: string;
  readonly company: { readonly name: string; readonly slug: string; readonly periodLabel: string };
  readonly formats: readonly string[];
  readonly fileCount: number;
  /** Names of files that hold rows of somebody's own by now, and stay as they are. */
  readonly kept: readonly string[];
  readonly importedCount: number;
  readonly imported: readonly (
    | EnterpriseDatasetManifest
    | { readonly name: string; readonly error: string }
  )[];
}

export const datasetChannels = {
  enterpriseBridgeGetInfo: request<void, BridgeInfo>('ide:enterprise-bridge-get-info'),
  enterpriseBridgePickImportFile: request<void, PickedFile>('ide:enterprise-bridge-pick-import-file'),
  /** The last piece answers what a pick does. */
  enterpriseBridgeDropFile: request<DroppedPiece, Partial<PickedFile>>(
    'ide:enterprise-bridge-drop-file',
    'as is',
  ),
  enterpriseBridgeImportFile: request<ImportRequest, DatasetPreview>(
    'ide:enterprise-bridge-import-file',
    'or empty',
  ),
  enterpriseBridgeExportDataset: request<{ datasetId: string }, { destinationPath: string }>(
    'ide:enterprise-bridge-export-dataset',
    'or empty',
  ),
  enterpriseBridgeDeleteDataset: request<{ datasetId: string }>(
    'ide:enterprise-bridge-delete-dataset',
    'or empty',
  ),
  enterpriseBridgePreviewDataset: request<{ datasetId: string; limit?: number }, DatasetPreview>(
    'ide:enterprise-bridge-preview-dataset',
    'or empty',
  ),
  /** What its summary asks, and which of its `added` the person has changed. */
  enterpriseBridgeAnswer: request<{ datasetId: string; answers: Answers }>(
    'ide:enterprise-bridge-answer',
    'or empty',
  ),
  enterpriseBridgeGenerateDemoPack: request<
    { autoImport?: boolean; formats?: readonly string[] },
    DemoPackResult
  >('ide:enterprise-bridge-generate-demo-pack', 'or empty'),
  enterpriseBridgeOpenPath: request<{ path: string }>('ide:enterprise-bridge-open-path', 'or empty'),
  onEnterpriseBridgeChanged: push<{ reason: string; at: string }>(
    'ide:enterprise-bridge-changed',
    'or empty',
  ),
};
