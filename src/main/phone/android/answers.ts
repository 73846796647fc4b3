// What adb and the programs on an Android phone answer, as far as we rely on it.

export interface Size {
  w: number
  h: number
}

/** The lines of `adb devices -l`. */
export function parseAdbDevices(list: string) {
  const lines = list.split('\n').map((line) => line.trim())
  // Lines with an asterisk tell that adb's server starts; they may stand before the heading.
  const rows = lines.filter((line) => line && !line.startsWith('*')).slice(1)
  return rows.map((row) => {
    // A phone that is found anew while its old name is still taken gets " (2)" in the middle of it.
    const serial = /^.*_adb-tls-connect\S*|^\S+/.exec(row)?.[0] ?? ''
    const [state = '', ...about] = row.slice(serial.length).trim().split(/\s+/)
    const model = about.find((word) => word.startsWith('model:'))?.slice('model:'.length)
    const tcp = /^[\d.]+:\d+$/.test(serial) || serial.includes('_adb-tls-connect')
    return { serial, state, tcp, ...(model && { model }) }
  })
}

/** Of `getprop`. */
export function phoneFacts(properties: string) {
  const values = new Map([...properties.matchAll(/^\[(.+?)\]: \[(.*)\]$/gm)].map(([, name, value]) => [name, value]))
  const model = values.get('ro.product.model')
  const maker = [values.get('ro.product.brand'), model].filter(Boolean).join(' ')
  return {
    name: values.get('persist.sys.device_name') || values.get('ro.product.marketname') || maker || 'Android',
    model,
    osVersion: values.get('ro.build.version.release'),
  }
}

/** Of `wm size`: the size that the user has set wins. */
export function screenSize(answer: string): Size | undefined {
  const found = /Override size: (\d+)x(\d+)/.exec(answer) ?? /Physical size: (\d+)x(\d+)/.exec(answer)
  return found ? { w: Number(found[1]), h: Number(found[2]) } : undefined
}

/** Of `dumpsys window displays`. */
export const packageInFront = (windows: string): string =>
  (/mCurrentFocus=Window\{\S+ \S+ ([^\s/}]+)\//.exec(windows) ?? /mFocusedApp=.*? ([\w.]+)\//.exec(windows))?.[1] ?? ''

/** Of `ip addr`. */
export const wifiAddress = (interfaces: string): string | undefined => /\binet (\d+(?:\.\d+){3})/.exec(interfaces)?.[1]

/** The dump of uiautomator, which prints more around it. */
export function uiDump(output: string): string | undefined {
  const start = output.indexOf('<?xml')
  const end = output.lastIndexOf('</hierarchy>')
  return start >= 0 && end > start ? output.slice(start, end + '</hierarchy>'.length) : undefined
}

/** The name of a package, and nothing else that the phone's shell would understand. */
export const isPackage = (text: string): boolean => /^[a-z]\w*(?:\.\w+)+$/i.test(text)
