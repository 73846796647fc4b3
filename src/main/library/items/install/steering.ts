/** Environment variables that change what a runtime, a loader, a shell or git runs. */
const STEERING = /^(?:NODE_|LD_|DYLD_|GIT_)/i
const OF_THE_SYSTEM = new Set([
  'PATH',
  'PATHEXT',
  'COMSPEC',
  'SHELL',
  'HOME',
  'USERPROFILE',
  'SYSTEMROOT',
  'WINDIR',
  'APPDATA',
  'LOCALAPPDATA',
  'TEMP',
  'TMP',
  'BASH_ENV',
  'ENV',
  'PYTHONPATH',
  'PYTHONHOME',
])

/** Whether a variable steers the programs that find it: no server may choose it, and no key may go by its name. */
export const steersPrograms = (name: string): boolean => STEERING.test(name) || OF_THE_SYSTEM.has(name.toUpperCase())
