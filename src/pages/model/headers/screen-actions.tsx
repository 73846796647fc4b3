import { type ReactNode, useLayoutEffect, useState } from 'react'
import { createPortal } from 'react-dom'
import { useSettingsOpen } from '#pages/model/modes'
import { Gauges } from './gauges.tsx'

const SLOT = 'screen-actions'

/** The title bar's place for the controls of the screen below it. */
export const ScreenActionsSlot = () => <div id={SLOT} className="title-actions" />

/** A screen's own controls, behind the gauges in the title bar. */
export function ScreenActions({ children }: { children?: ReactNode }) {
  const [slot, setSlot] = useState<Element | null>(null)
  const settingsOpen = useSettingsOpen(({ open }) => open)
  // biome-ignore lint/correctness/useExhaustiveDependencies: the place goes while the settings stand beside the screen
  useLayoutEffect(() => setSlot(document.getElementById(SLOT)), [settingsOpen])
  return (
    slot &&
    createPortal(
      <>
        <Gauges />
        {children}
      </>,
      slot,
    )
  )
}
