const W = 393
const H = 852

const escapeXml = (text: string) => text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('"', '&quot;')

interface Element {
  type: string
  label: string
  value?: string
  rect: { x: number; y: number; width: number; height: number }
}

/** The app in front: a chat with a field and a button. */
export class ChatApp {
  size = { width: W, height: H }
  readonly bundleId = 'org.demo.app'
  typed = ''
  sent: string[] = []

  type(characters: string[]): void {
    for (const character of characters) {
      this.typed = character === '\b' ? this.typed.slice(0, -1) : this.typed + character
    }
  }

  /** The user holds the phone otherwise. */
  turn(): void {
    const { width, height } = this.size
    this.size = { width: height, height: width }
  }

  tap({ x, y }: { x: number; y: number }): void {
    const { rect } = this.#send
    if (x < rect.x || y < rect.y || x > rect.x + rect.width || y > rect.y + rect.height || !this.typed) return
    this.sent.push(this.typed)
    this.typed = ''
  }

  readonly #send: Element = { type: 'Button', label: 'Отправить', rect: { x: 300, y: 780, width: 80, height: 40 } }

  #elements(): Element[] {
    const sent = this.sent.map((label, at) => ({
      type: 'StaticText',
      label,
      rect: { x: 20, y: 120 + at * 40, width: 300, height: 30 },
    }))
    const field = { type: 'TextField', label: 'Сообщение', value: this.typed }
    return [
      { type: 'StaticText', label: 'Чат', rect: { x: 20, y: 70, width: 100, height: 30 } },
      ...sent,
      { ...field, rect: { x: 20, y: 780, width: 270, height: 40 } },
      this.#send,
    ]
  }

  xml(): string {
    const rows = this.#elements().map(({ type, label, value = '', rect }) => {
      const place = `x="${rect.x}" y="${rect.y}" width="${rect.width}" height="${rect.height}"`
      const texts = `label="${escapeXml(label)}" name="${escapeXml(label)}" value="${escapeXml(value)}"`
      return `<XCUIElementType${type} type="XCUIElementType${type}" ${texts} enabled="true" ${place}/>`
    })
    const root = `bundleId="${this.bundleId}" name="Чат" label="Чат" enabled="true" x="0" y="0" width="${this.size.width}" height="${this.size.height}"`
    const name = 'XCUIElementTypeApplication'
    return `<?xml version="1.0" encoding="UTF-8"?>\n<${name} type="${name}" ${root}>${rows.join('\n')}</${name}>`
  }

  tree(): object {
    const whole = { type: 'Application', name: 'Чат', label: 'Чат', rect: { x: 0, y: 0, ...this.size } }
    const visible = { isEnabled: '1', isVisible: '1' }
    return { ...whole, ...visible, children: this.#elements().map((each) => ({ ...each, ...visible })) }
  }

  /** The screen as it would look; `tick` moves its clock. */
  svg(tick = 0): Buffer {
    const texts = this.#elements().map(
      ({ label, value, rect }) =>
        `<rect x="${rect.x}" y="${rect.y}" width="${rect.width}" height="${rect.height}" fill="#fff" rx="6"/>` +
        `<text x="${rect.x + 6}" y="${rect.y + 22}" font-size="16">${escapeXml(value || label)}</text>`,
    )
    const clock = `<rect x="${(tick * 8) % W}" y="4" width="40" height="20" fill="#e05050"/>`
    const page = `<rect width="100%" height="100%" fill="#4080c0"/>${clock}${texts.join('')}`
    const { width, height } = this.size
    return Buffer.from(`<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}">${page}</svg>`)
  }
}
