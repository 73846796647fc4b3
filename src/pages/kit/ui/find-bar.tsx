import { type KeyboardEvent, useLayoutEffect, useRef } from 'react'
import { Icon } from '#pages/kit/icons'
import { IconButton } from './button.tsx'
import { TextInput } from './text-input.tsx'
import { tip } from './tooltip.ts'
import './find-bar.css'

export interface FindBarProps {
  className: string
  label: string
  text: string
  /** Grows with each wish for the bar, which then takes the keyboard. */
  asked: number
  result: { active: number; total: number } | null | undefined
  nothing?: string
  /** Enter leads up, where the latest text stands below. */
  upwards?: boolean
  onType(text: string): void
  onStep(forward: boolean): void
  onClose(): void
}

export function FindBar(props: FindBarProps) {
  const { className, label, text, asked, result, nothing = 'нет совпадений', upwards = false } = props
  const { onType, onStep, onClose } = props
  const input = useRef<HTMLInputElement>(null)
  useLayoutEffect(() => {
    if (!asked) return
    input.current?.focus()
    input.current?.select()
  }, [asked])

  function onKeyDown(event: KeyboardEvent) {
    if (event.nativeEvent.isComposing) return
    if (event.key === 'Enter') onStep(event.shiftKey === upwards)
    else if (event.key === 'Escape') onClose()
    else return
    event.preventDefault()
    event.stopPropagation()
  }

  const [up, down] = upwards ? ['Enter', 'Shift+Enter'] : ['Shift+Enter', 'Enter']
  return (
    <search className={`ui-find ${className}`}>
      <Icon name="search" />
      <TextInput ref={input} value={text} label={label} placeholder={label} onChange={onType} onKeyDown={onKeyDown} />
      <output className="ui-find-count">
        {text && (result?.total ? `${result.active}/${result.total}` : nothing)}
      </output>
      <IconButton
        icon="arrow-up"
        label="Предыдущее совпадение"
        {...tip(`Предыдущее (${up})`)}
        disabled={!text}
        onClick={() => onStep(false)}
      />
      <IconButton
        icon="arrow-up"
        className="ui-find-next"
        label="Следующее совпадение"
        {...tip(`Следующее (${down})`)}
        disabled={!text}
        onClick={() => onStep(true)}
      />
      <IconButton icon="close" label="Закрыть поиск" {...tip('Закрыть (Esc)')} onClick={onClose} />
    </search>
  )
}
