import type { ReactNode } from 'react'
import { neighbours } from '../neighbours.ts'
import { AddAgentButton } from './add-buttons.tsx'

interface ScreenHeaderProps {
  title: string
  /** The screen's own controls. */
  children?: ReactNode
  /** Whether the header ends with the button for a new workspace. */
  add?: boolean
}

/** The first line of every screen that fills the window. */
export function ScreenHeader({ title, children, add = true }: ScreenHeaderProps) {
  const { LimitGauges } = neighbours
  return (
    <header className="screen-header">
      <h1>{title}</h1>
      {LimitGauges && <LimitGauges />}
      {children}
      {add && <AddAgentButton />}
    </header>
  )
}
