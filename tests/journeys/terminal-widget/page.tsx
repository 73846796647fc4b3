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
}

const START: Place = { pane: { id: 'p1', title: 'Терминал', agent: 'shell' }, side: 'left', width: 800, visible: true }

function TestPage() {
  const [place, setPlace] = useState<Place | undefined>()
  Object.assign(globalThis, {
    main,
    show: (change: Partial<Place>) => setPlace((before) => ({ ...START, ...before, ...change })),
  })
  const slot = place && <TerminalSlot pane={place.pane} cwd="/work" workspaceId="w1" active onFocus={() => {}} />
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
