const OSC = /\x1b\].*?(?:\x07|\x1b\\|$)/gs
const CSI = /\x1b\[[\x30-\x3f]*[\x20-\x2f]*[\x40-\x7e]/g
const OTHER_ESC = /\x1b[^[\]]/gs

/** Whether a piece of output draws anything but blanks. */
export function hasVisibleText(data: string): boolean {
  const text = data.replace(OSC, '').replace(CSI, '').replace(OTHER_ESC, '')
  return /[^\x00-\x20\x7f]/.test(text)
}
