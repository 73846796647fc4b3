import { WebglAddon } from '@xterm/addon-webgl'
import type { Terminal } from '@xterm/xterm'
import { freeSlot, GL_RELEASE_MS, type GpuSlot, liveSlots } from '../pane/gpu-slots.ts'
import type { WebglController } from '../support/types.ts'

/** The reason is the same for all terminals of a page. */
let missing = false
/** Known once a terminal has asked for it. */
export const isGpuMissing = (): boolean => missing

const newContext = () => document.createElement('canvas').getContext('webgl2')

/** A page that has lost its GPU may have it again. */
const isStillMissing = (): boolean => missing && !newContext()

let found = false

/**
 * A renderer that finds no GPU stays half made: it draws all letters for later, and its timers and its store of glyphs
 * would keep the closed terminal for ever. So the page's first one is made only when there is a GPU.
 */
function createAddon(): WebglAddon {
  if (!found) {
    const context = newContext()
    if (!context) throw new Error('WebGL2 not supported')
    found = true
    context.getExtension('WEBGL_lose_context')?.loseContext()
  }
  return new WebglAddon()
}

/** Draws a terminal with the GPU as long as the page has a context to spare for it. */
export function createWebglController(term: Terminal, visible: boolean, createRenderer = createAddon): WebglController {
  let renderer: WebglAddon | undefined
  let timer: ReturnType<typeof setTimeout> | undefined
  /** Once refused, a terminal never asks again. */
  let failed = false

  const slot: GpuSlot = {
    visible,
    hiddenAt: performance.now(),
    release() {
      clearTimeout(timer)
      timer = undefined
      liveSlots.delete(slot)
      const gone = renderer
      renderer = undefined
      try {
        gone?.dispose()
      } catch {
        // A renderer whose context was lost is gone already.
      }
    },
  }

  const attach = (): void => {
    if (renderer || failed || !freeSlot()) return
    if (isStillMissing()) {
      failed = true
      return
    }
    try {
      const next = createRenderer()
      next.onContextLoss(() => {
        if (renderer === next) slot.release()
      })
      term.loadAddon(next)
      renderer = next
      liveSlots.add(slot)
    } catch (error) {
      failed = true
      if (!missing) console.warn('[terminal] WebGL недоступен, рисуем без него:', (error as Error).message)
      missing = true
    }
  }

  if (visible) attach()
  return {
    active: () => renderer !== undefined,
    setVisible(next) {
      if (next === slot.visible) return
      slot.visible = next
      clearTimeout(timer)
      timer = undefined
      if (next) {
        attach()
        return
      }
      slot.hiddenAt = performance.now()
      if (renderer) timer = setTimeout(slot.release, GL_RELEASE_MS)
    },
    dispose: slot.release,
  }
}
