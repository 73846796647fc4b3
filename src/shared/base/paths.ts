import { trimmed } from './forms.ts'
import { words } from './texts.ts'

/** Host names that always mean this machine. */
export const LOOPBACK = ['localhost', '127.0.0.1', '0.0.0.0'] as const

/** Below this path of their own origin pages find the files of this machine: pictures, films, sounds, PDF. */
export const LOCAL_FILES = '/.file'
/** A picture or PDF comes in one piece, behind which all keystrokes wait: larger ones are for the system's program. */
export const LOCAL_FILE_MOST_BYTES = 64 * 1024 * 1024

/** The queue of what agents want of the user is kept by a program of its own. Pages reach it below this path. */
export const QUEUE_SERVICE = { path: '/.queue', address: '127.0.0.1:8792' } as const

const DOC_EXT = words('md markdown txt rtf pdf doc docx odt xls xlsx ods csv ppt pptx odp epub htm html')

const NETWORK_START = /^(?:[\\/]{2}|file:[\\/]{2}[^\\/])/i
const DOC_END = new RegExp(`\\.(?:${DOC_EXT.join('|')})$`, 'i')
/** Names and addresses of this machine and of the networks around it: hardly a router or printer there answers https. */
const NEAR_HOSTS = [
  String.raw`(?:0|10|127|192\.168|169\.254|172\.(?:1[6-9]|2\d|3[01])|100\.(?:6[4-9]|[7-9]\d|1[01]\d|12[0-7]))\.[\d.]+`,
  String.raw`\[[\da-f:.%]+\]`,
  '[^./:?#]+',
  String.raw`[^/:?#]+\.(?:local|localhost|lan|home|internal|test|home\.arpa)`,
]
const NEAR_START = new RegExp(String.raw`^(?:${NEAR_HOSTS.join('|')})(?::\d+)?(?:[/?#]|$)`, 'i')

/** UNC and device paths, and file addresses that name a host: merely looking at one sends the user's login out. */
export const isNetworkPath = (path: unknown): boolean => NETWORK_START.test(trimmed(path).replace(/^["'`]+/, ''))

/** What was typed as an address, or '' when there is none or it would run a script. */
export function normalizeUrl(raw: unknown): string {
  const url = trimmed(raw)
  if (!url || /^javascript:/i.test(url)) return ''
  if (/^[a-z][a-z\d+.-]*:\/\//i.test(url) || /^(?:mailto|file|about|data):/i.test(url)) return url
  return `${NEAR_START.test(url) ? 'http' : 'https'}://${url}`
}

/** One spelling for all ways to write a folder's path. */
export const folderKey = (path: string): string =>
  path
    .replace(/[\\/]+/g, '/')
    .replace(/\/$/, '')
    .toLowerCase()

/** An unknown folder is like no other. */
export const sameFolder = (one: string | undefined, other: string | undefined): boolean =>
  !!one && !!other && folderKey(one) === folderKey(other)

export const isDocPath = (path: unknown): boolean => DOC_END.test(trimmed(path))
