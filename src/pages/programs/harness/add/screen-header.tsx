import type { ReactNode } from 'react'
import { LimitGauges } from '#pages/programs/limits'
import { AddAgentButton } from './add-buttons.tsx'
import './screen-header.css'

interface Props {
  title: string
  /** The screen's own controls. */
  children?: ReactNode
  /** Whether it offers a new workspace. */
  add?: boolean
}

/** The head of a screen that fills the window's main part. */
export const ScreenHeader = ({ title, children, add = true }: Props) => (
  <header className="screen-header">
    <h1>{title}</h1>
    <LimitGauges />
    {children}
    {add && <AddAgentButton />}
  </header>
)
