import { type ReactNode, useState } from 'react'
import { Icon } from '#pages/kit/icons'
import { Button, ListItem, ListPopover, type Option, tip } from '#pages/kit/ui'
import './engines.css'

interface ChipSelectProps {
  label: string
  /** What the chip shows of the current choice. */
  value: string
  title: string
  items: readonly (Option & { disabled?: boolean })[]
  current: string
  onPick(value: string): void
  onOpen?(): void
  /** A line above the choices. */
  status?: string
  /** Stands on the chip in the label's place. */
  sign?: ReactNode
  disabled?: boolean
}

export function ChipSelect({ label, value, title, items, current, status, sign, disabled, ...on }: ChipSelectProps) {
  const [at, setAt] = useState<Element>()
  const close = () => setAt(undefined)

  return (
    <>
      <Button
        kind="quiet"
        size="small"
        className="chat-chip"
        disabled={disabled}
        data-danger={items.find((item) => item.value === current)?.danger || undefined}
        aria-label={`${label}: ${value}`}
        aria-haspopup="menu"
        aria-expanded={at !== undefined}
        onClick={({ currentTarget }) => {
          if (!at) on.onOpen?.()
          setAt(at ? undefined : currentTarget)
        }}
        {...tip(title)}
      >
        {sign ?? <small>{label}</small>}
        <span>{value}</span>
        <Icon name="chevron-down" size={12} />
      </Button>
      {at && (
        <ListPopover at={at} label={label} role="menu" className="chat-chip-menu" onClose={close}>
          {status && <p role="status">{status}</p>}
          {items.map((item) => (
            <ListItem
              key={item.value}
              role="menuitemradio"
              aria-checked={item.value === current}
              label={item.label}
              detail={item.title}
              danger={item.danger}
              disabled={item.disabled}
              aside={<Icon name={item.value === current ? 'check' : ''} className="ui-menu-tick" />}
              onPointerMove={({ currentTarget }) => currentTarget.focus({ preventScroll: true })}
              onClick={() => {
                close()
                on.onPick(item.value)
              }}
            />
          ))}
        </ListPopover>
      )}
    </>
  )
}
