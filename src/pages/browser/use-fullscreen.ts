import { type RefObject, useEffect, useLayoutEffect } from 'react'
import { create } from 'zustand'
import { ancestorsOf } from './hole/measure.ts'

/** On every ancestor: a rule that looked for the pane among descendants would be tested at each redraw of a terminal. */
const MARK = 'data-bp-fs'

/** The view of a pane that fills the window. The web pages of all others must give way to it. */
const useFilling = create<{ view?: object }>(() => ({}))

function forget(view: object): void {
  if (useFilling.getState().view === view) useFilling.setState({ view: undefined })
}

async function applyFullscreen(view: object, on: boolean): Promise<void> {
  useFilling.setState({ view: on ? view : undefined })
  // A window that can't fill the screen leaves the pane where it is.
  const result = await yelto.setFullscreen(on).catch(() => false)
  if (on && !result) forget(view)
}

/** One pane over the whole screen, like a browser's own window. */
export function useFullscreen(root: RefObject<HTMLElement | null>) {
  const filling = useFilling(({ view }) => view)
  const on = filling === root

  useLayoutEffect(() => {
    if (!on || !root.current) return
    const marked = [...ancestorsOf(root.current)].filter((element) => element.closest('.page-frame'))
    for (const element of marked) element.setAttribute(MARK, '')
    function onKeyDown(event: KeyboardEvent) {
      if (event.key !== 'Escape') return
      event.preventDefault()
      event.stopPropagation()
      void applyFullscreen(root, false)
    }
    addEventListener('keydown', onKeyDown, true)
    const end = yelto.onWindowFullscreenChanged((still) => still || forget(root))
    return () => {
      for (const element of marked) element.removeAttribute(MARK)
      removeEventListener('keydown', onKeyDown, true)
      end?.()
    }
  }, [on, root])

  useEffect(
    () => () => {
      if (useFilling.getState().view === root) void applyFullscreen(root, false)
    },
    [root],
  )

  return {
    on,
    byAnother: filling !== undefined && !on,
    /** Without a value, the opposite of now. */
    set(wanted = useFilling.getState().view !== root) {
      if (wanted !== (useFilling.getState().view === root)) void applyFullscreen(root, wanted)
    },
  }
}
