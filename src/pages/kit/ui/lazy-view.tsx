import { type ComponentType, useEffect, useState } from 'react'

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
    const [failure, setFailure] = useState<{ error: unknown }>()
    useEffect(() => {
      if (View) return
      load().then(
        (view) => {
          loaded = view
          setView(() => view)
        },
        (error) => setFailure({ error }),
      )
    }, [View])
    if (failure) throw failure.error
    return View ? <View {...props} /> : null
  }
}
