// Which environment variables and headers a server that nobody has tried yet may be given.

import { steersPrograms } from '#main/library/items'

const NAME = /^[A-Z_][A-Z0-9_]{0,99}$/

export const discoveryEnvName = (name: string): boolean => NAME.test(name) && !steersPrograms(name)

const OF_THE_CONNECTION = /^(?:host|cookie|proxy-|connection|upgrade|transfer-encoding|content-length)/i

/** Whether a header is the HTTP client's own business. */
export const steersConnection = (header: string): boolean => OF_THE_CONNECTION.test(header)
