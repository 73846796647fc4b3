import type { CSSProperties } from 'react'

/** What the stylesheets take from the settings. */
export const frameStyle = (paneOpacity = 1, sidebarWidth?: number): CSSProperties =>
  ({ '--pane-alpha': paneOpacity, '--sidebar-w': sidebarWidth && `${sidebarWidth}px` }) as CSSProperties
