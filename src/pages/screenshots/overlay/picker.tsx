import { useShallow } from 'zustand/react/shallow'
import { AIMED_CLICKS_ONLY, List, ListEmpty, ListHeading, ListItem, useSeen } from '#pages/kit/ui'
import { doSend } from './actions.ts'
import { boundsOf, useShot } from './store.ts'
import { OWN_PRESSES, toolbarPlace } from './toolbar.tsx'

const EDGE = 8
const WIDTH = 340
const HEIGHT = 260
const BELOW_TOOLBAR = 48

export function TargetPicker() {
  const { sel, pickerOpen, targets } = useShot(
    useShallow(({ sel, pickerOpen, targets }) => ({ sel, pickerOpen, targets })),
  )
  const toolbar = useShot(useShallow(toolbarPlace))
  const isSeen = useSeen(pickerOpen && targets !== undefined)
  if (!pickerOpen || !sel || !toolbar) return null
  const { w, h } = boundsOf(useShot.getState())
  const place = {
    left: Math.max(EDGE, Math.min(sel.x, w - WIDTH)),
    top: Math.min(toolbar.top + BELOW_TOOLBAR, h - HEIGHT),
  }
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only keeps a key from the entries that has opened them
    <div
      className="shot-panel shot-picker"
      style={place}
      {...OWN_PRESSES}
      {...AIMED_CLICKS_ONLY}
      onKeyDown={(event) => {
        if (event.key === 'Enter' && (event.repeat || !isSeen())) event.preventDefault()
      }}
    >
      <ListHeading>Куда отправить</ListHeading>
      {!targets && <ListEmpty>загружаю…</ListEmpty>}
      {targets?.length === 0 && <ListEmpty>нет открытых панелей агентов</ListEmpty>}
      {targets && targets.length > 0 && (
        <List label="Куда отправить">
          {targets.map(({ id, title, agent, workspaceName, waits }, index) => (
            <ListItem
              key={id}
              sign={<i className="shot-agent" data-agent={agent} />}
              label={title}
              detail={waits ? `${workspaceName} · ждёт вашего ответа` : workspaceName}
              autoFocus={index === 0}
              onClick={() => void doSend(id)}
            />
          ))}
        </List>
      )}
    </div>
  )
}
