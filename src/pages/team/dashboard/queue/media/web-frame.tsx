import { useState } from 'react'
import { knows } from '#pages/kit/system'
import { Button, tip } from '#pages/kit/ui'
import { openBrowser } from '../actions.ts'
import type { MediaItem, PaneRow } from '../service/records.ts'
import { switchMark, useQueue } from '../state.ts'
import { LiveWeb } from './live-web.tsx'
import './web-frame.css'

/** The pages of a case, one at a time, as the agent's work looks now. */
export function WebFrame({ row, pages }: { row: PaneRow; pages: readonly MediaItem[] }) {
  const [chosen, setChosen] = useState(0)
  const [reloads, setReloads] = useState(0)
  const wide = useQueue(({ wideMedia }) => wideMedia.has(row.id))
  const shown = Math.min(chosen, pages.length - 1)
  const { ref: address, label } = pages[shown]!

  return (
    <section className="queue-web" aria-label={label}>
      <header>
        {pages.length === 1 ? (
          <b className="ui-label" {...tip(address)}>
            {label}
          </b>
        ) : (
          <span className="queue-web-tabs">
            {pages.map((page, index) => (
              <Button
                key={page.id}
                kind={index === shown ? 'plain' : 'quiet'}
                size="small"
                aria-pressed={index === shown}
                onClick={() => setChosen(index)}
                {...tip(page.ref)}
              >
                {page.label}
              </Button>
            ))}
          </span>
        )}
        <Button kind="link" onClick={() => setReloads(reloads + 1)} {...tip('Перезагрузить страницу')}>
          обновить
        </Button>
        <Button kind="link" onClick={() => switchMark('wideMedia', row.id)}>
          {wide ? 'уже' : 'шире'}
        </Button>
        <Button
          kind="link"
          onClick={() => openBrowser(row, address)}
          {...tip('Открыть во встроенном браузере YeltoCode (с вашими логинами)')}
        >
          в браузере
        </Button>
      </header>
      {knows('browserAttach') ? (
        <LiveWeb address={address} reloads={reloads} />
      ) : (
        <p className="queue-hole">{address}</p>
      )}
    </section>
  )
}
