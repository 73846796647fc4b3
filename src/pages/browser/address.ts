// How addresses are shown. Navigation always uses the address itself.

import { decode } from 'punycode/punycode.js'

const LOCAL_HOST = /^(?:(?:[\w-]+\.)?localhost|127(?:\.\d{1,3}){3}|\[::1\])$/i
const CYRILLIC = /^[\p{Script=Cyrillic}\d-]+$/u
const ENCODED = /^xn--/i

const parse = (url: string) => (URL.canParse(url) ? new URL(url) : undefined)

function decodePunycode(text: string): string | undefined {
  try {
    return decode(text)
  } catch {
    // No punycode after all: the host is shown as it is.
    return undefined
  }
}

/** Decoded only when all that is encoded is Cyrillic, and so is the last label: no look-alike passes for another host. */
export function displayHost(host: string): string {
  const port = /:\d+$/.exec(host)?.[0] ?? ''
  const labels = host.slice(0, host.length - port.length).split('.')
  const decoded = labels.map((label) => (ENCODED.test(label) ? (decodePunycode(label.slice(4)) ?? '') : label))
  const mayStayLatin = (place: number) => place < labels.length - 1 && !ENCODED.test(labels[place]!)
  return decoded.every((label, place) => CYRILLIC.test(label) || mayStayLatin(place)) ? decoded.join('.') + port : host
}

export function hostOf(url: string): string {
  const address = parse(url)
  return address ? displayHost(address.host).replace(/^www\./, '') : url
}

/** Only the letters: what else is encoded may be a part of the address, or unseen. */
export const readableLetters = (url: string): string =>
  url.replace(/(?:%D[0-3]%[89AB][\dA-F])+/gi, (letters) => decodeURIComponent(letters))

export function splitUrl(url: string): { origin: string; rest: string; insecure: boolean } {
  const address = parse(url)
  if (!address || !/^https?:$/.test(address.protocol)) return { origin: url, rest: '', insecure: false }
  const { protocol, hostname, pathname, search, hash } = address
  return {
    origin: hostOf(url),
    rest: (pathname === '/' ? '' : pathname) + search + hash,
    insecure: protocol === 'http:' && !LOCAL_HOST.test(hostname),
  }
}
