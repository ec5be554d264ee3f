/** What a person has their own shell do as it opens, also with each prompt. */
import { homedir } from 'node:os';
import { join } from 'node:path';
import { readText } from '../../../real-path.ts';

const START_FILES = [
  ...['.profile', '.bash_profile', '.bashrc', '.bash_aliases', '.zshenv', '.zprofile', '.zshrc'],
  ...['.zsh_plugins.txt', '.zimrc', '.config/zsh/.zshrc', '.config/fish/config.fish'],
];

export const startFiles = (): string => START_FILES.map((name) => readText(join(homedir(), name))).join('\n');
