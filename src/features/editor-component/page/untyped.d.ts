/** The component brings no types for its definitions and workers. */
declare module 'monaco-editor/languages/*';
