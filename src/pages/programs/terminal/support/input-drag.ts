import { beginGesture } from '#pages/model/layout'
import { cut, foldSpaces } from '#shared/base'
import type { InputDragOptions } from './types.ts'
import './input-drag.css'

const PREVIEW_CHARS = 72
/** Right of the pointer and below it. */
const GHOST_OFFSET = { x: 14, y: 16 }

/** The pane under a point of the page. */
const paneRootAt = (x: number, y: number): Element | null =>
  document.elementFromPoint(x, y)?.closest('[data-pane-id]') ?? null

function createGhost(text: string) {
  const element = document.createElement('div')
  const preview = document.createElement('div')
  const hint = document.createElement('div')
  element.className = 'input-drag-ghost'
  preview.textContent = cut(foldSpaces(text), PREVIEW_CHARS)
  hint.className = 'input-drag-hint'
  element.append(preview, hint)
  document.body.append(element)
  return { element, hint }
}

/** Carries typed text to another terminal; the returned function cancels that. */
export function startInputDrag({ sourcePaneId, text, x, y, canDrop, onDrop, onEnd }: InputDragOptions): () => void {
  const ghost = createGhost(text)
  const page = document.documentElement
  let target: Element | undefined
  let copy = false
  let cancelled = false

  const targetId = (): string | undefined => target?.getAttribute('data-pane-id') ?? undefined

  const showHint = (): void => {
    ghost.hint.textContent = target
      ? `${copy ? 'скопировать' : 'перенести'} в этот терминал · Ctrl — копия · Esc — отмена`
      : 'потяните на другой терминал · Esc — отмена'
  }

  const setTarget = (next: Element | undefined): void => {
    target?.classList.remove('input-drag-target')
    target = next
    target?.classList.add('input-drag-target')
  }

  const moveTo = (at: { x: number; y: number }): void => {
    ghost.element.style.translate = `${Math.round(at.x + GHOST_OFFSET.x)}px ${Math.round(at.y + GHOST_OFFSET.y)}px`
    const pane = paneRootAt(at.x, at.y)
    const id = pane?.getAttribute('data-pane-id')
    setTarget(pane && id && id !== sourcePaneId && canDrop(id) ? pane : undefined)
    showHint()
  }

  const cancel = (): void => {
    cancelled = true
    endGesture()
  }

  const watchKeys = (event: KeyboardEvent): void => {
    if (event.key === 'Escape' && event.type === 'keydown') {
      event.preventDefault()
      event.stopPropagation()
      cancel()
    } else if (event.key === 'Control') {
      copy = event.type === 'keydown'
      showHint()
    }
  }

  const endGesture = beginGesture(
    (event) => {
      copy = event.ctrlKey
      moveTo(event)
    },
    () => {
      removeEventListener('keydown', watchKeys, true)
      removeEventListener('keyup', watchKeys, true)
      const id = targetId()
      ghost.element.remove()
      page.classList.remove('input-dragging')
      setTarget(undefined)
      if (!cancelled && id) onDrop(id, copy)
      onEnd?.()
    },
  )
  addEventListener('keydown', watchKeys, true)
  addEventListener('keyup', watchKeys, true)
  page.classList.add('input-dragging')
  moveTo({ x, y })
  return cancel
}
