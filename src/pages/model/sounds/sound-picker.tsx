import { useState } from 'react'
import { Button, Dialog, Hint, IconButton, List, ListEmpty, ListHeading, ListItem, Notice } from '#pages/kit/ui'
import { useOwnSounds, useSettingsStore } from '#pages/model/settings'
import { messageOf } from '#shared/base'
import { CUSTOM_SOUND, SOUND_OFF } from '#shared/programs/settings'
import { forgetCustomSound, playSound } from './player.ts'
import { BUILTIN_SOUNDS } from './presets.ts'
import './sound-picker.css'

/** The choice of a file that the user imported. */
const customSound = (id: string): string => CUSTOM_SOUND + id

export interface SoundPickerProps {
  /** Names what the sound is for. */
  target: string
  /** Absent inherits. */
  value: string | undefined
  onChange(choice: string | undefined): void
  onClose(): void
  /** What inheriting gives at present. */
  inheritHint?: string
  /** The default for all panes has nothing to inherit. */
  noInherit?: boolean
}

export function SoundPicker({ target, value, onChange, onClose, inheritHint, noInherit }: SoundPickerProps) {
  const volume = useSettingsStore(({ settings }) => settings.soundVolume ?? 0.6)
  const { value: sounds = [], reload: refresh } = useOwnSounds()
  const [error, setError] = useState('')
  const play = (choice: string | undefined): void => playSound(choice, volume)

  function choose(choice: string | undefined): void {
    onChange(choice)
    if (choice !== SOUND_OFF) play(choice)
  }

  async function run(action: () => Promise<void>): Promise<void> {
    setError('')
    try {
      await action()
    } catch (failure) {
      setError(messageOf(failure))
    }
  }

  const remove = (id: string) =>
    run(async () => {
      await yelto.soundsDelete(id)
      forgetCustomSound(id)
      if (value === customSound(id)) onChange(undefined)
      await refresh()
    })

  const importOwn = () =>
    run(async () => {
      const answer = await yelto.soundsImport()
      if (answer?.ok) {
        await refresh()
        choose(customSound(answer.sound.id))
      } else if (answer) setError(answer.error)
    })

  const row = (label: string, choice: string | undefined, ownId?: string) => {
    const selected = (value || undefined) === choice
    return (
      <div key={choice ?? ''} className="sound-row">
        <ListItem
          sign={<span aria-hidden="true">{selected ? '●' : '○'}</span>}
          label={label}
          aria-pressed={selected}
          onClick={() => choose(choice)}
        />
        {choice && choice !== SOUND_OFF && (
          <IconButton
            icon="sound"
            label="Прослушать"
            aria-label={`Прослушать: ${label}`}
            onClick={() => play(choice)}
          />
        )}
        {ownId && (
          <IconButton icon="close" size={12} label="Удалить звук из библиотеки" onClick={() => remove(ownId)} />
        )}
      </div>
    )
  }

  return (
    <Dialog title="Звук завершения" onClose={onClose} width={400} className="sound-picker">
      <Hint>{target}</Hint>
      <List items=".ui-item" label="Звуки">
        {!noInherit && row(inheritHint ? `Наследовать — ${inheritHint}` : 'Наследовать', undefined)}
        {row('Без звука', SOUND_OFF)}
        <ListHeading>Библиотека</ListHeading>
        {BUILTIN_SOUNDS.map(({ id, name }) => row(name, id))}
        <ListHeading>Свои звуки</ListHeading>
        {sounds.length === 0 && <ListEmpty>Пока ничего не загружено</ListEmpty>}
        {sounds.map(({ id, name }) => row(name, customSound(id), id))}
      </List>
      <Button icon="plus" onClick={importOwn}>
        Загрузить свой файл (mp3, wav, ogg…)
      </Button>
      {error && <Notice kind="fail">{error}</Notice>}
    </Dialog>
  )
}
