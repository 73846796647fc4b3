import { uiDump } from './ui.ts'

const ROW = 200
/** What can be seen of the list, below the app's title. */
const LIST = { top: 200, bottom: 1300 }
const BUTTON = { left: 800, right: 1040 }

/** An app with a list that scrolls. All rows have the same button, which deletes them. */
export class ListApp {
  rows: readonly string[]
  /** Pixels of the list that lie above its upper edge. */
  private above = 0

  constructor(rows: readonly string[]) {
    this.rows = rows
  }

  tap(x: number, y: number): void {
    const isOnButton = x >= BUTTON.left && x <= BUTTON.right && y >= LIST.top && y <= LIST.bottom
    const touched = Math.floor((y - LIST.top + this.above) / ROW)
    if (isOnButton) this.rows = this.rows.filter((_, row) => row !== touched)
    this.scroll(0)
  }

  /** No further than to the list's ends. */
  scroll(down: number): void {
    const most = Math.max(0, this.rows.length * ROW - (LIST.bottom - LIST.top))
    this.above = Math.min(most, Math.max(0, this.above + Math.round(down)))
  }

  /** As uiautomator tells it: of a row at the edge, only what can be seen. */
  dump(): string {
    const rows = this.rows.flatMap((text, row) => {
      const top = LIST.top + row * ROW - this.above
      const box = (left: number, from: number, right: number, to: number): [number, number, number, number] => [
        left,
        Math.max(LIST.top, top + from),
        right,
        Math.min(LIST.bottom, top + to),
      ]
      return [
        { kind: 'TextView', at: box(40, 50, 600, 110), text },
        { kind: 'Button', at: box(BUTTON.left, 40, BUTTON.right, 160), text: 'Удалить', id: 'delete' },
      ]
    })
    const seen = rows.filter(({ at: [, top, , bottom] }) => bottom > top)
    return uiDump('org.demo.list', [{ kind: 'TextView', at: [40, 60, 600, 140], text: 'Покупки' }, ...seen])
  }
}
