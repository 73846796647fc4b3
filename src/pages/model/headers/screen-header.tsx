import type { ReactNode } from 'react'
import { Gauges } from './gauges.tsx'
import './screen-header.css'

interface Props {
  title: string
  /** The screen's own controls. */
  children?: ReactNode
}

/** The head of a screen that fills the window's main part. */
export const ScreenHeader = ({ title, children }: Props) => (
  <header className="screen-header">
    <h1>{title}</h1>
    <Gauges />
    {children}
  </header>
)
