/** The endings and names of JSON files whose readers take comments and a comma after the last entry. */
const WITH_COMMENTS =
  /(\.(jsonc|json5|code-workspace|code-snippets)|[\\/]\.(vscode|devcontainer)[\\/][^\\/]+|[\\/]((ts|js)config[^\\/]*|\.?(babel|eslint|swc|jshint|cspell)(rc|\.config)?|tslint|typedoc|api-extractor|devcontainer|angular|nx|turbo|deno|biome|language-configuration|appsettings[^\\/]*|launchSettings)\.json|[\\/]\.\w+rc)$/i;

export const allowsComments = (path: string): boolean => WITH_COMMENTS.test(`/${path}`);
