import type { ReactNode } from 'react'
import { record } from '#pages/kit/system'
import { Field, NumInput, type Option, Picker, TextInput, Toggle, type ToggleProps } from '#pages/kit/ui'
import type { UsageEvent } from '#shared/online/statistics'
import type { AppSettings } from '#shared/programs/settings'
import { useSettingsStore } from './store.ts'

// Controls of one setting each: they show it and write it.

type SettingOf<T> = { [K in keyof AppSettings]-?: AppSettings[K] extends T ? K : never }[keyof AppSettings]

function useSetting<K extends keyof AppSettings>(name: K) {
  const value = useSettingsStore(({ settings }) => settings[name])
  const set = (next: AppSettings[K]) => useSettingsStore.getState().update({ [name]: next })
  return [value, set] as const
}

interface SettingToggleProps extends Omit<ToggleProps, 'checked' | 'onChange'> {
  name: SettingOf<boolean>
  /** Reported with the new state. */
  event?: UsageEvent
  onChange?(on: boolean): void
}

export function SettingToggle({ name, event, onChange, ...toggle }: SettingToggleProps) {
  const [on, set] = useSetting(name)
  function flip(next: boolean) {
    set(next as typeof on)
    if (event) record(event, { on: next })
    onChange?.(next)
  }
  return <Toggle {...toggle} checked={on} onChange={flip} />
}

interface Labelled {
  label: string
  hintText?: ReactNode
}

interface SettingNumberProps extends Labelled {
  name: SettingOf<number>
  min: number
  max: number
}

export function SettingNumber({ name, min, max, ...field }: SettingNumberProps) {
  const [value, set] = useSetting(name)
  return (
    <Field {...field}>
      <NumInput value={value} min={min} max={max} label={field.label} onCommit={set} />
    </Field>
  )
}

interface SettingPickerProps<K extends SettingOf<string>> extends Labelled {
  name: K
  options: readonly Option<AppSettings[K]>[]
  /** The event of a choice, and the name under which it carries the choice. */
  event?: readonly [event: UsageEvent, field: string]
  children?: ReactNode
}

export function SettingPicker<K extends SettingOf<string>>(props: SettingPickerProps<K>) {
  const { name, options, event, children, ...field } = props
  const [value, set] = useSetting(name)
  function choose(next: AppSettings[K]) {
    set(next)
    if (event) record(event[0], { [event[1]]: next })
  }
  return (
    <Field {...field}>
      <Picker value={value} options={options} label={field.label} onChange={choose} />
      {children}
    </Field>
  )
}

interface SettingTextProps extends Labelled {
  name: SettingOf<string | undefined>
  placeholder: string
}

/** Keeps what is typed, blanks included; the main process decides what a blank text means. */
export function SettingText({ name, placeholder, ...field }: SettingTextProps) {
  const [value = '', set] = useSetting(name)
  return (
    <Field {...field}>
      <TextInput value={value} placeholder={placeholder} label={field.label} onChange={set} />
    </Field>
  )
}
