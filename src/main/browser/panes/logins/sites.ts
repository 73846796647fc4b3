import { words } from '#shared/base'

const TWO_PART_SUFFIX = new Set(
  words(`
    co.uk org.uk me.uk gov.uk ac.uk com.au net.au org.au com.br com.mx com.ar com.co co.jp ne.jp or.jp co.kr com.cn
    net.cn org.cn com.tr com.ua com.pl com.sg com.hk com.tw co.il co.nz co.za co.in com.vn
  `),
)

/** Empty for anything but an http or https address. */
export function originOf(url: string): string {
  if (!URL.canParse(url)) return ''
  const { protocol, origin } = new URL(url)
  return protocol === 'http:' || protocol === 'https:' ? origin : ''
}

/** Without "www.". */
export const hostOf = (origin: string): string =>
  URL.canParse(origin) ? new URL(origin).hostname.toLowerCase().replace(/^www\./, '') : ''

export function siteOf(host: string): string {
  const labels = host.split('.').filter(Boolean)
  return labels.slice(TWO_PART_SUFFIX.has(labels.slice(-2).join('.')) ? -3 : -2).join('.')
}

/** 3 the same origin, 2 the same host, 1 the same site. It only ranks lists: a password goes to its own origin alone. */
export function matchScore(recordOrigin: string, pageOrigin: string): number {
  if (recordOrigin && recordOrigin === pageOrigin) return 3
  const [recordHost, pageHost] = [hostOf(recordOrigin), hostOf(pageOrigin)]
  if (!siteOf(recordHost)) return 0
  if (recordHost === pageHost) return 2
  return siteOf(recordHost) === siteOf(pageHost) ? 1 : 0
}
