export function makePackage(options?: {
  /** Where the archive and the feed's files go. */
  readonly folder?: string;
  /** The `package.json` of the packed version. */
  readonly about?: { readonly version: string; readonly [field: string]: unknown };
}): Promise<string>;
