import { type ComponentType, useEffect, useState } from 'react'
import { reportCrash } from '#pages/kit/system'

/**
 * A view whose script loads when it is first shown; until then it draws nothing, and a failure reaches the error
 * boundary around it. React's own `lazy` would do the same, but keeps a fallback on screen for at least 300 ms.
 * Not for a dialog as a whole: keys would go to the terminal below until it has loaded. Load its content instead.
 */
export function lazyView<Props extends object>(load: () => Promise<ComponentType<Props>>): ComponentType<Props> {
  let loaded: ComponentType<Props> | undefined
  // biome-ignore lint/correctness/noComponentHookFactories: called once for each view, at the top of a module
  return function LazyView(props) {
    const [View, setView] = useState(() => loaded)
    const [failed, setFailed] = useState(false)
    useEffect(() => {
      if (View) return
      load().then(
        (view) => {
          loaded = view
          setView(() => view)
        },
        (error) => {
          // The browser's own message is English and names an internal address: it is for the log.
          reportCrash('lazy-view', error)
          setFailed(true)
        },
      )
    }, [View])
    if (failed) throw new Error('Не удалось загрузить эту часть приложения.')
    return View ? <View {...props} /> : null
  }
}
