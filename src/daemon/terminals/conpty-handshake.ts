/** The device attributes query (DA1) that ConPTY can send when it starts, and a VT102's answer. */
const DA1_QUERY = '\x1b[c'
const DA1_REPLY = '\x1b[?1;2c'

/** A later question comes from the program: the page's terminal answers it. */
const HANDSHAKE_SCAN_LIMIT = 512

/** A filter for one process's output that answers the pseudo-console's start-up query and takes it out. */
export function conptyHandshake(reply: (text: string) => void, onReplied?: () => void): (data: string) => string {
  let waiting = true
  let held = ''
  let passed = 0
  return (data) => {
    if (!waiting) return data
    const text = held + data
    held = ''
    const at = text.indexOf(DA1_QUERY)
    if (at >= 0 && passed + at < HANDSHAKE_SCAN_LIMIT) {
      waiting = false
      try {
        reply(DA1_REPLY)
      } catch {} // the process is gone; its exit is reported on its own
      onReplied?.()
      return text.slice(0, at) + text.slice(at + DA1_QUERY.length)
    }
    if (passed + text.length >= HANDSHAKE_SCAN_LIMIT) {
      waiting = false
      return text
    }
    held = /\x1b\[?$/.exec(text)?.[0] ?? ''
    const out = text.slice(0, text.length - held.length)
    passed += out.length
    return out
  }
}
