import { useState } from 'react'
import { createRoot } from 'react-dom/client'
import { WorkspaceVisibility } from '#pages/model/panes'
import { TerminalPool, TerminalSlot } from '#pages/programs/terminal'
import type { Pane } from '#shared/window/state'
import { main } from './fake-main.ts'
import '#pages/kit/themes'

interface Place {
  pane: Pane
  /** Which of the two sides of the page shows the pane. */
  side: 'left' | 'right' | 'none'
  width: number
  visible: boolean
  active: boolean
}

const START: Place = {
  pane: { id: 'p1', title: 'Терминал', agent: 'shell' },
  side: 'left',
  width: 800,
  visible: true,
  active: true,
}

function TestPage() {
  const [place, setPlace] = useState<Place | undefined>()
  const show = (change: Partial<Place>) => setPlace((before) => ({ ...START, ...before, ...change }))
  Object.assign(globalThis, { main, show })
  const slot = place && (
    <TerminalSlot
      pane={place.pane}
      cwd="/work"
      workspaceId="w1"
      active={place.active}
      onFocus={() => show({ active: true })}
    />
  )
  const box = { width: place?.width, height: 500, display: 'flex' }
  return (
    <WorkspaceVisibility value={place?.visible ?? true}>
      <div id="left" style={box}>
        {place?.side === 'left' && slot}
      </div>
      <div id="right" style={box}>
        {place?.side === 'right' && slot}
      </div>
      <TerminalPool />
    </WorkspaceVisibility>
  )
}

createRoot(document.body.appendChild(document.createElement('div'))).render(<TestPage />)
