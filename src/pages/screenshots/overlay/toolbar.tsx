import { useShallow } from 'zustand/react/shallow'
import { AIMED_CLICKS_ONLY, Button } from '#pages/kit/ui'
import { doCopy, doSave, openPicker } from './actions.ts'
import { MIN_MEANINGFUL } from './drag.ts'
import { boundsOf, type ShotState, setShot, type Tool, useShot } from './store.ts'
import { cancel } from './to-main.ts'

const TOOLS: readonly { tool: Tool; glyph: string; title: string }[] = [
  { tool: 'select', glyph: '⬚', title: 'выделение' },
  { tool: 'pin', glyph: '①', title: 'пин с подписью → строка промпта' },
  { tool: 'arrow', glyph: '↗', title: 'стрелка' },
  { tool: 'rect', glyph: '▭', title: 'рамка' },
  { tool: 'mask', glyph: '▉', title: 'замазать' },
]

const EDGE = 8
const WIDTH = 520
const HEIGHT = 44

/** Below the selection, or above it where there is no room. Undefined while there is nothing to do with it. */
export function toolbarPlace(state: Pick<ShotState, 'arm' | 'sel' | 'mirrored' | 'dragging'>) {
  const { sel, mirrored, dragging } = state
  if (!sel || mirrored || dragging || sel.w < MIN_MEANINGFUL || sel.h < MIN_MEANINGFUL) return
  const { w, h } = boundsOf(state)
  const below = sel.y + sel.h + EDGE
  return {
    left: Math.max(EDGE, Math.min(sel.x, w - WIDTH)),
    top: below + HEIGHT <= h ? below : Math.max(EDGE, sel.y - HEIGHT - 4),
    /** No room for the status under it. */
    low: below + HEIGHT <= h && below + 2 * HEIGHT > h,
  }
}

export const OWN_PRESSES = {
  onPointerDown: (event: { stopPropagation(): void }) => event.stopPropagation(),
  onDoubleClick: (event: { stopPropagation(): void }) => event.stopPropagation(),
}

export function Toolbar() {
  const place = useShot(useShallow(toolbarPlace))
  const { tool, busy, secretsAck, status } = useShot(
    useShallow(({ tool, busy, secretsAck, status }) => ({ tool, busy, secretsAck, status })),
  )
  if (!place) return null
  const { left, top, low } = place
  const blocked = busy || (!secretsAck && 'Сначала проверьте замазанные секреты')
  return (
    <div
      className="shot-panel shot-toolbar"
      role="toolbar"
      aria-label="Снимок"
      data-low={low || undefined}
      style={{ left, top }}
      {...OWN_PRESSES}
    >
      {TOOLS.map(({ tool: own, glyph, title }) => (
        <button
          key={own}
          type="button"
          className="shot-tool"
          title={title}
          aria-label={title}
          aria-pressed={tool === own}
          onClick={() => setShot({ tool: own })}
        >
          {glyph}
        </button>
      ))}
      <i className="shot-separator" />
      <Button kind="primary" disabled={blocked} onClick={openPicker} {...AIMED_CLICKS_ONLY}>
        В агента
      </Button>
      <Button disabled={blocked} onClick={doCopy} {...AIMED_CLICKS_ONLY}>
        Копировать
      </Button>
      <Button disabled={busy} onClick={doSave}>
        Сохранить
      </Button>
      <Button kind="quiet" onClick={cancel}>
        Отмена
      </Button>
      {status && <span role="status">{status}</span>}
    </div>
  )
}
