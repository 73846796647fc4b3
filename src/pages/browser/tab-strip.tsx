import { useLayoutEffect, useRef, useState, type WheelEvent } from 'react'
import { Icon } from '#pages/kit/icons'
import { IconButton, Spinner, tip } from '#pages/kit/ui'
import { type BrowserTabView, readableUrl } from '#shared/browser'
import { hostOf } from './address.ts'
import { KEEPS_FOCUS } from './keys.ts'

const MIDDLE_BUTTON = 1

/** The scroll position that shows a tab whole. */
export function revealScroll(scrollLeft: number, viewWidth: number, left: number, width: number): number {
  return left < scrollLeft ? left : Math.max(scrollLeft, left + width - viewWidth)
}

function TabSign({ tab: { loading, favicon } }: { tab: BrowserTabView }) {
  const [failed, setFailed] = useState<string>()
  if (loading) return <Spinner />
  if (!favicon || favicon === failed) return <Icon name="browser" size={14} />
  return <img src={favicon} alt="" draggable={false} onError={() => setFailed(favicon)} />
}

/** Who works in the tab, for those who look at it. */
function agentHint({ agent }: BrowserTabView, name: string) {
  if (!agent) return ''
  const cookies = agent.isolated ? ' (отдельные куки: свои логины)' : ''
  return `\n\nЗдесь работает ${name}${cookies}.\nМожно смотреть и вмешиваться — кнопка «Перехватить» остановит его на полминуты.`
}

function scrollSideways({ currentTarget, deltaX, deltaY }: WheelEvent) {
  if (Math.abs(deltaY) > Math.abs(deltaX)) currentTarget.scrollLeft += deltaY
}

interface TabStripProps {
  tabs: readonly BrowserTabView[]
  activeTabId: string
  /** Of an agent's pane. */
  agentName(paneId: string): string
  onActivate(tabId: string): void
  onClose(tabId: string): void
  onNew(): void
}

export function BrowserTabStrip({ tabs, activeTabId, agentName, onActivate, onClose, onNew }: TabStripProps) {
  const list = useRef<HTMLDivElement>(null)

  // biome-ignore lint/correctness/useExhaustiveDependencies: these two move the active tab
  useLayoutEffect(() => {
    const strip = list.current
    const tab = strip?.querySelector<HTMLElement>('.active')
    if (!strip || !tab) return
    const wanted = revealScroll(strip.scrollLeft, strip.clientWidth, tab.offsetLeft, tab.offsetWidth)
    if (wanted !== strip.scrollLeft) strip.scrollLeft = wanted
  }, [activeTabId, tabs.length])

  return (
    <div className="browser-tabs" {...KEEPS_FOCUS}>
      <div ref={list} role="tablist" onWheel={scrollSideways}>
        {tabs.map((tab) => (
          <div
            key={tab.id}
            className={`browser-tab ${tab.id === activeTabId ? 'active' : ''} ${tab.agent ? 'of-agent' : ''}`}
            onPointerDown={({ button }) => button === MIDDLE_BUTTON && onClose(tab.id)}
          >
            <button
              type="button"
              role="tab"
              aria-selected={tab.id === activeTabId}
              {...tip(
                [tab.title, readableUrl(tab.url)].filter(Boolean).join('\n') +
                  agentHint(tab, agentName(tab.agent?.paneId ?? '')),
              )}
              onClick={() => onActivate(tab.id)}
            >
              <TabSign tab={tab} />
              {tab.agent && (
                <span role="img" aria-label={`Вкладка агента: ${agentName(tab.agent.paneId)}`}>
                  {tab.agent.isolated ? '🕶' : '🤖'}
                </span>
              )}
              <span className="browser-tab-label">{tab.title.trim() || hostOf(tab.url) || 'Новая вкладка'}</span>
            </button>
            {tab.suspended && (
              <span className="browser-tab-asleep" {...tip('Вкладка выгружена из памяти — откроется по клику')}>
                <Icon name="moon" size={11} />
              </span>
            )}
            <IconButton icon="close" size={12} label="Закрыть вкладку" onClick={() => onClose(tab.id)} />
          </div>
        ))}
      </div>
      <IconButton icon="plus" size={14} label="Новая вкладка" onClick={onNew} />
    </div>
  )
}
