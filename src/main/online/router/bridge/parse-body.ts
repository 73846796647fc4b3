const [QUOTE, BACKSLASH, COMMA] = [0x22, 0x5c, 0x2c]
const [OPENS_LIST, CLOSES_LIST, OPENS_RECORD, CLOSES_RECORD] = [0x5b, 0x5d, 0x7b, 0x7d]

/** The closing quote of the text that begins at `from`; the end of the bytes when there is none. */
function endOfText(bytes: Buffer, from: number): number {
  for (let at = bytes.indexOf(QUOTE, from + 1); at > 0; at = bytes.indexOf(QUOTE, at + 1)) {
    let first = at
    while (bytes[first - 1] === BACKSLASH) first--
    if ((at - first) % 2 === 0) return at
  }
  return bytes.length
}

/**
 * `JSON.parse` for a request, which has its length in its lists of messages and tools: their items are read one by one.
 * For a text of more than 100 KB the engine asks the system for memory, which takes longer than all the rest.
 */
export function parseBody(bytes: Buffer): unknown {
  const items: unknown[] = []
  /** The request with a number in each item's place. */
  let frame = ''
  let from = 0
  let depth = 0
  let inList = false

  function takeItem(end: number) {
    const text = bytes.toString('utf8', from, end)
    frame += text.trim() && items.push(JSON.parse(text)) - 1
    from = end
  }
  for (let at = 0; at < bytes.length; at++) {
    const byte = bytes[at]
    if (byte === QUOTE) at = endOfText(bytes, at)
    else if (byte === OPENS_LIST || byte === OPENS_RECORD) {
      depth++
      if (depth !== 2 || byte === OPENS_RECORD) continue
      inList = true
      frame += bytes.toString('utf8', from, at + 1)
      from = at + 1
    } else if (byte === CLOSES_LIST || byte === CLOSES_RECORD) {
      depth--
      if (depth !== 1 || !inList) continue
      inList = false
      takeItem(at)
    } else if (byte === COMMA && depth === 2 && inList) {
      takeItem(at)
      frame += ','
      from = at + 1
    }
  }
  const request: unknown = JSON.parse(frame + bytes.toString('utf8', from))
  for (const list of Object.values(request ?? {})) {
    if (Array.isArray(list)) for (const [place, item] of list.entries()) list[place] = items[item]
  }
  return request
}
