import { useEffect, useState } from 'react'
import { giveBack } from '#pages/kit/keyboard'

/** For what a button unfolds in its place: when it goes, the button has the keyboard again. */
export function useFocusBack(): void {
  // Read during render: a field that unfolds may take the focus before any effect runs.
  const [opener] = useState(() => document.activeElement)
  useEffect(
    () => () => {
      const { activeElement, body } = document
      const lost = !activeElement?.isConnected || activeElement === body
      if (lost) giveBack(opener)
    },
    [opener],
  )
}
