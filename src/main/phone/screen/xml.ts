export interface XmlElement {
  name: string
  attrs: Record<string, string | undefined>
  kids: XmlElement[]
}

const NAMED: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" }
const LAST_CHARACTER = 0x10ffff
/** Far below any real screen, and above what would exhaust the stack. What lies deeper is listed at this depth. */
const MAX_DEPTH = 500

/** Half a character is kept: some phones write an emoji as two references. */
const unescapeXml = (text: string): string =>
  text.replace(/&(?:#x([\da-f]+)|#(\d+)|(amp|lt|gt|quot|apos));/gi, (written, hex, decimal, name) => {
    if (name) return NAMED[name.toLowerCase()]!
    const code = hex ? Number.parseInt(hex, 16) : Number(decimal)
    return code <= LAST_CHARACTER ? String.fromCodePoint(code) : written
  })

/** By hand, because a dump has thousands of them, and the main process waits. */
function attributesOf(tag: string): XmlElement['attrs'] {
  const attrs: XmlElement['attrs'] = {}
  let from = 0
  for (;;) {
    const equals = tag.indexOf('="', from)
    const end = equals < 0 ? -1 : tag.indexOf('"', equals + 2)
    if (end < 0) return attrs
    const value = tag.slice(equals + 2, end)
    attrs[tag.slice(from, equals).trim()] = value.includes('&') ? unescapeXml(value) : value
    from = end + 1
  }
}

/**
 * The elements whose tags match, below a root without a name. Phones cut their trees off and wrap them in other text, so
 * whatever is no such tag is passed over. `tag` captures the slash of a closing tag, the name, and the rest.
 */
export function scanElements(xml: string, tag: RegExp): XmlElement {
  const root: XmlElement = { name: '', attrs: {}, kids: [] }
  const open = [root]
  // Without the tail, no search for the end of a tag runs through the whole text in vain.
  const whole = xml.slice(0, xml.lastIndexOf('>') + 1)
  for (const [, closing, name = '', rest = ''] of whole.matchAll(tag)) {
    if (closing) {
      if (open.length > 1) open.pop()
      continue
    }
    const element = { name, attrs: attributesOf(rest), kids: [] }
    open[Math.min(open.length, MAX_DEPTH) - 1]!.kids.push(element)
    if (!rest.endsWith('/')) open.push(element)
  }
  return root
}
