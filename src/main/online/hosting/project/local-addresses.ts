import { join } from 'node:path'
import type { ProjectBundle } from './collect.ts'
import { type FoundText, readText } from './keys.ts'

/** Not those of tools and tests, nor libraries. */
const CODE_OF_PAGES = /^(?!.*\.(?:min|config|test|spec)\.).*\.(?:html?|vue|svelte|astro|[cm]?[jt]sx?)$/i
/** Nobody writes such a line. Libraries in one have these addresses too, and never use them. */
const BUNDLED = /^.{1000}.*/gm
const REMARKS = /<!--[\s\S]*?-->|(?<!\w)\/\*[\s\S]*?\*\/|(?<![:"'`])\/\/.*/g

/** At the beginning of a text, and with a port: without one it is in many libraries. */
const ADDRESS = /["'`]((?:https?|wss?):\/\/(?:localhost|127\.0\.0\.1):\d{2,5})(?=[/?"'`])/g
/** A script that finds out where it runs, or is a server itself, or a page that is told whether to ask Vite's. */
const KNOWS_PLACE = /\blocation\.(?:host|protocol|port)|\bhostname\b|["'`]localhost\b|\.listen\(|\/@vite\/client\b/
/** One of two, as in `DEV ? 'http://localhost:3000' : '/api'`, or what a field shows while it is empty. */
const NOT_ALWAYS_USED = /(?<!\?)\?(?![?.:])[^?;{}\n]*(?:\n\s*[?:][^?;{}\n]*)*$|placeholder\s*[=:]\s*\{?$/
/** One of several settings, as in `{ development: { api: 'http://localhost:3000' }, production: … }`. */
const FOR_DEVELOPMENT = /\b(?:dev|local)\w*["']?\s*:\s*(?:\{[^{}]*)?$/i
/** How a manual names it. */
const SHOWN_AS_LINK = /^[^"'`<>]*["'`][^<>]*>\s*(?:https?:\/\/)?(?:localhost|127\.0\.0\.1)/
const MOST_AROUND = 300

/** The addresses on the developer's own computer that a page or its script asks, wherever it is opened. */
export function localAddresses(text: string): string[] {
  const code = text.replace(BUNDLED, '').replace(REMARKS, '')
  if (KNOWS_PLACE.test(code)) return []
  const used = Array.from(code.matchAll(ADDRESS)).filter(({ index, 0: { length } }) => {
    const before = code.slice(Math.max(0, index - MOST_AROUND), index)
    const after = code.slice(index + length, index + length + MOST_AROUND)
    return !NOT_ALWAYS_USED.test(before) && !FOR_DEVELOPMENT.test(before) && !SHOWN_AS_LINK.test(after)
  })
  return [...new Set(used.map(([, address = '']) => address))]
}

/** Of all that a publication has sent, whether or not it becomes a part of the pages. */
export const localAddressesOfProject = ({ root, files, linked }: ProjectBundle): FoundText[] =>
  files
    .filter((place) => CODE_OF_PAGES.test(place))
    .flatMap((place) => {
      const addresses = localAddresses(readText(linked.get(place) ?? join(root, place)))
      return addresses.map((text) => ({ text, place }))
    })
