/** Which shell a terminal runs, and how it is started. */

export interface System {
  readonly platform: string;
  readonly env: Readonly<Record<string, string | undefined>>;
  readonly exists: (path: string) => boolean;
}

export interface Launch {
  readonly shell: string;
  readonly args: string[];
}

export function getTerminalLaunch(profile: string, system: System): Launch {
  const shell = getTerminalShellForPlatform(profile, system);
  const name = shell.toLowerCase();
  if (system.platform === 'win32') return { shell, args: name.includes('powershell') ? ['-NoLogo'] : [] };
  return { shell, args: /bash|zsh|fish|\/sh$/.test(name) ? ['-i'] : [] };
}

/** Profiles other than "bash" do without the person's own choice on Windows. */
function getTerminalShellForPlatform(profile: string, { platform, env, exists }: System): string {
  const isBash = (profile || 'bash').toLowerCase() === 'bash';
  if (platform === 'win32') return (isBash && env.COMSPEC) || 'powershell.exe';
  const own = env.SHELL?.trim();
  if (own && exists(own)) return own;
  return isBash ? '/bin/bash' : (['/bin/bash', '/bin/sh'].find(exists) ?? 'sh');
}
