import { cut, normalizeUrl } from '#shared/base'

export const DEFAULT_HOMEPAGE = 'https://duckduckgo.com/'
export const DEFAULT_SEARCH_URL = `${DEFAULT_HOMEPAGE}?q=%s`

/** "chrome: не открывается" is a question. */
const WITH_SCHEME = /^(?:[a-z][a-z\d+.-]*:\/\/|(?:about|data|mailto|file|blob|view-source|chrome):(?!\s))/i

const HOSTS = [
  'localhost',
  String.raw`(?:\d{1,3}\.){3}\d{1,3}`,
  String.raw`\[[\da-f:.%]+\]`,
  // No top-level domain is a number: "3.14" and "v1.25" are searched for.
  String.raw`[^/?#:@]+\.(?!\d+(?:[:/?#]|$))[^./?#:@]{2,}`,
  // A machine of the network around is named by one word, and told from other words by what follows.
  String.raw`[a-z][\w-]*(?=:\d{2,5}(?:[/?#]|$)|/$)`,
]
const HOST = new RegExp(String.raw`^(?:${HOSTS.join('|')})\.?(?::\d+)?(?:[/?#].*)?$`, 'i')
const BARE_IPV6 = /^(?=.*:.*:)[\da-f:]*(?:%\w+)?$/i

/** With a folder in it: a text that only begins with a slash is searched for. */
const FILE_PATH = /^(?:\/[^/\s][^/]*\/|[a-z]:[\\/])/i

const fileUrl = (path: string): string =>
  `file://${encodeURI(
    path
      .toWellFormed()
      .replace(/^[a-z]:/i, '/$&')
      .replaceAll('\\', '/'),
  ).replace(/[?#]/g, encodeURIComponent)}`

/**
 * For whoever reads it, also an agent: without the password that it may begin with. The address of a picture may be the
 * picture itself, and take seconds to draw.
 */
export const readableUrl = (url: string): string => cut(url.replace(/^(https?:\/\/)[^/?#]*@/i, '$1'), 2000)

export const isWebUrl = (url: string): boolean => /^https?:/i.test(url)

/** What a page has made, such as an invoice. It belongs to the page's site, and its address leads nowhere without the page. */
export const isMadeByPage = (url: string): boolean => /^blob:/i.test(url)

/** Addresses that lead an agent out of the web: to files, to the browser's own pages, to its extensions. */
export const agentForbiddenUrl = (url: string): boolean =>
  /^\s*(?:file|view-source|chrome|devtools|chrome-extension):/i.test(url)

export const searchUrl = (query: string, template: string): string =>
  // Half of a surrogate pair cannot be encoded.
  (template.includes('%s') ? template : DEFAULT_SEARCH_URL).replace('%s', () =>
    encodeURIComponent(query.replace(/\p{Surrogate}/gu, '')),
  )

/** The address for what was typed into the address bar; empty for what must not be loaded. */
export function resolveNavigation(typed: string, searchTemplate: string): string {
  const input = typed.trim()
  if (!input || /^javascript:/i.test(input)) return ''
  if (WITH_SCHEME.test(input)) return input
  if (FILE_PATH.test(input)) return fileUrl(input)
  if (BARE_IPV6.test(input) && URL.canParse(`http://[${input}]`)) return normalizeUrl(`[${input}]`)
  return !/\s/.test(input) && HOST.test(input) ? normalizeUrl(input) : searchUrl(input, searchTemplate)
}

/** A word such as "node.js": tried as a host first, and searched for when there is none of that name. */
export const typedSearchFallback = (typed: string): string =>
  /^[^\s/:?#.]+(?:\.[^\s/:?#.]+)+$/.test(typed.trim()) ? typed.trim() : ''

const withoutSlashes = (url: string): string => url.replace(/\/+$/, '')

/** It shows nothing yet, or only the home page: the next address may take its place. */
export const isBlankPage = (url: string, homepage: string | undefined): boolean =>
  !url || url.toLowerCase() === 'about:blank' || (!!homepage && withoutSlashes(url) === withoutSlashes(homepage))
