import { Toggle, type ToggleProps } from '#pages/kit/ui'
import { useSettingsStore } from '#pages/model/settings'
import type { AppSettings } from '#shared/programs/settings'

type Flag = { [Name in keyof AppSettings]-?: AppSettings[Name] extends boolean ? Name : never }[keyof AppSettings]

interface Props extends Pick<ToggleProps, 'label' | 'hintText'> {
  name: Flag
}

/** Switches one of the settings. */
export function VoiceToggle({ name, ...toggle }: Props) {
  const on = useSettingsStore(({ settings }) => settings[name])
  return <Toggle {...toggle} checked={on} onChange={(next) => useSettingsStore.getState().update({ [name]: next })} />
}
