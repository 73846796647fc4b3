interface UiNode {
  /** The element's Android class, as "TextView". */
  kind: string
  /** Left, top, right, bottom. */
  at: [number, number, number, number]
  text?: string
  hint?: string
  id?: string
  clickable?: boolean
}

const escaped = (text: string) => text.replaceAll('&', '&amp;').replaceAll('"', '&quot;').replaceAll('<', '&lt;')

/** What uiautomator prints of an app with these elements. */
export function uiDump(app: string, nodes: UiNode[]): string {
  const xml = nodes.map(({ kind, at: [left, top, right, bottom], text = '', hint = '', id, clickable }) => {
    const attributes = {
      text,
      'resource-id': id ? `${app}:id/${id}` : '',
      class: `android.widget.${kind}`,
      package: app,
      'content-desc': '',
      clickable: clickable ?? kind !== 'TextView',
      enabled: true,
      hint,
      bounds: `[${left},${top}][${right},${bottom}]`,
    }
    return `<node ${Object.entries(attributes)
      .map(([name, value]) => `${name}="${escaped(String(value))}"`)
      .join(' ')} />`
  })
  return `<?xml version='1.0' encoding='UTF-8' standalone='yes' ?><hierarchy rotation="0">${xml.join('')}</hierarchy>`
}
