import { readableUrl } from '#shared/browser'
import { Secrets } from './secrets.ts'
import type { PageLogWriter } from './types.ts'

const PAGES = 8
const MESSAGES = 400
const TEXT_LENGTH = 2000
const LEVELS = ['error', 'warning', 'debug']

export interface LogEntry {
  seq: number
  at: number
  /** Which document of the tab it belongs to, counted from 1. */
  page: number
  level: string
  text: string
  source: string
  line: number
}

/** What one tab's pages wrote to their consoles, and which of their requests failed. It outlives the pages. */
export class PageLog implements PageLogWriter {
  /** Only the newest are kept. */
  readonly pages: { page: number; url: string; at: number }[] = []
  readonly messages: LogEntry[] = []
  /** How many messages were dropped. */
  dropped = 0
  /** Pages write down what was typed into them. Add to it before that. */
  readonly secrets = new Secrets()
  private page = 0
  private seq = 0

  newPage(url: string): void {
    this.pages.push({ page: ++this.page, url, at: Date.now() })
    this.pages.splice(0, this.pages.length - PAGES)
  }

  /** Whoever reads it from now on has seen only the present page. */
  forgetEarlierPages(): void {
    this.pages.splice(0, this.pages.length - 1)
    this.messages.splice(0, this.messages.findLastIndex(({ page }) => page < this.page) + 1)
    this.dropped = 0
  }

  console(level: string, text: string, source = '', line = 0): void {
    // Scripts of the browser itself.
    if (/^(?:chrome|devtools|chrome-extension):/.test(source)) return
    const known = LEVELS.includes(level) ? level : 'info'
    const place = {
      seq: ++this.seq,
      at: Date.now(),
      page: this.page,
      source: this.secrets.strike(readableUrl(source)),
      line,
    }
    this.messages.push({ ...place, level: known, text: this.secrets.strike(text).slice(0, TEXT_LENGTH) })
    this.dropped += this.messages.splice(0, this.messages.length - MESSAGES).length
  }

  network({ method, url, status, error }: Parameters<PageLogWriter['network']>[0]): void {
    this.console('error', `${method} ${readableUrl(url)} — ${error || status}`)
  }
}
