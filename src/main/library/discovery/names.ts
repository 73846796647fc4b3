// Which environment variables and headers a server that nobody has tried yet may be given.

const NAME = /^[A-Z_][A-Z0-9_]{0,99}$/
/** They change what a runtime, a loader or git runs. */
const STEERING = /^(?:NODE_|LD_|DYLD_|GIT_)/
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

export const discoveryEnvName = (name: string): boolean =>
  NAME.test(name) && !STEERING.test(name) && !OF_THE_SYSTEM.has(name)

const SECRET_WORDS = /authorization|token|secret|password|api[-_]?key/i

/** Whether a header or variable of this name carries a key. */
export const namesSecret = (name: string): boolean => SECRET_WORDS.test(name)

const OF_THE_CONNECTION = /^(?:host|cookie|proxy-|connection|upgrade|transfer-encoding|content-length)/i

/** Whether a header is the HTTP client's own business. */
export const steersConnection = (header: string): boolean => OF_THE_CONNECTION.test(header)
