import { type CSSProperties, useEffect, useState } from 'react'
import { knows } from '#pages/kit/system'
import { Button, Dialog, Hint, IconButton, List, ListHeading, Notice, Slider, tip } from '#pages/kit/ui'
import { useOwnBackgrounds, useSettingsStore } from '#pages/model/settings'
import { messageOf } from '#shared/base'
import type { BackgroundItem } from '#shared/project/media'
import { type Background, BUILTIN_BACKGROUNDS } from './builtin.ts'
import { BACKGROUND_NONE, type BackgroundChoice, customBackground } from './choice.ts'
import { backgroundThumb, forgetCustomBackground, loadBackgroundThumb, useBackgroundsVersion } from './pictures.ts'
import './backgrounds.css'

interface TileProps {
  label: string
  hint?: string
  selected: boolean
  preview?: CSSProperties
  pattern?: 'bg-inherit' | 'bg-dots'
  onPick(): void
}

const Tile = ({ label, hint = label, selected, preview, pattern = undefined, onPick }: TileProps) => (
  <button type="button" className="bg-pick" aria-pressed={selected} onClick={onPick} {...tip(hint)}>
    <span className={`bg-preview ${pattern ?? ''}`} style={preview} />
    <span className="bg-label">{label}</span>
  </button>
)

const previewOf = ({ image, size, repeat }: Background): CSSProperties => ({
  backgroundImage: image,
  backgroundSize: size,
  backgroundRepeat: repeat,
})

const thumbOf = (url: string | undefined): CSSProperties | undefined =>
  url ? { backgroundImage: `url("${url}")`, backgroundSize: 'cover' } : undefined

const NO_PICTURES: readonly BackgroundItem[] = []

/** The own pictures with their thumbnails, as long as a picker is open. */
function usePictures() {
  const { value: pictures = NO_PICTURES, reload: refresh } = useOwnBackgrounds()

  const version = useBackgroundsVersion()
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new version may have emptied the cache
  useEffect(() => {
    for (const { id } of pictures) loadBackgroundThumb(id)
  }, [pictures, version])
  return { pictures, refresh }
}

export interface BackgroundPickerProps {
  /** Names what is being set. */
  target: string
  value: BackgroundChoice
  onChange(choice: BackgroundChoice): void
  onClose(): void
  /** What inheriting gives at present. */
  inheritHint?: string
  /** The default for all workspaces: nothing to inherit, and the way of drawing is set as well. */
  noInherit?: boolean
}

export function BackgroundPicker({ target, value, onChange, onClose, inheritHint, noInherit }: BackgroundPickerProps) {
  const { pictures, refresh } = usePictures()
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState('')

  async function importOwn() {
    setError('')
    if (!knows('backgroundsImport')) {
      setError('Обновите приложение — эта версия не умеет загружать свои фоны')
      return
    }
    setBusy(true)
    try {
      const answer = await yelto.backgroundsImport()
      if (answer?.ok) {
        await refresh()
        onChange(customBackground(answer.background.id))
      } else if (answer) setError(answer.error)
    } catch (failure) {
      setError(messageOf(failure))
    } finally {
      setBusy(false)
    }
  }

  async function remove(id: string) {
    try {
      await yelto.backgroundsDelete(id)
    } catch (failure) {
      setError(messageOf(failure))
      return
    }
    forgetCustomBackground(id)
    if (value === customBackground(id)) onChange(noInherit ? BACKGROUND_NONE : undefined)
    await refresh()
  }

  return (
    <Dialog title="Фон рабочей области" label="Фон области" className="bg-picker" onClose={onClose} width={640}>
      <Hint>{target}</Hint>
      <List grid label="Без картинки" className="bg-tiles">
        {!noInherit && (
          <Tile
            label={inheritHint ? `Наследовать · ${inheritHint}` : 'Наследовать'}
            hint={inheritHint ? `Наследовать — ${inheritHint}` : 'Наследовать'}
            selected={value === undefined}
            pattern="bg-inherit"
            onPick={() => onChange(undefined)}
          />
        )}
        <Tile
          label="Без фона"
          hint="Без фона — привычная точечная сетка"
          selected={value === BACKGROUND_NONE}
          pattern="bg-dots"
          onPick={() => onChange(BACKGROUND_NONE)}
        />
      </List>
      <ListHeading>Встроенные</ListHeading>
      <List grid label="Встроенные" className="bg-tiles">
        {BUILTIN_BACKGROUNDS.map((background) => (
          <Tile
            key={background.id}
            label={background.name}
            selected={value === background.id}
            preview={previewOf(background)}
            onPick={() => onChange(background.id)}
          />
        ))}
      </List>
      <ListHeading>Свои изображения</ListHeading>
      <List grid items=".bg-pick, .bg-upload" label="Свои изображения" className="bg-tiles">
        {pictures.map(({ id, name, w, h }) => (
          <div key={id} className="bg-tile">
            <Tile
              label={name}
              hint={w && h ? `${name} · ${w}×${h}` : name}
              selected={value === customBackground(id)}
              preview={thumbOf(backgroundThumb(id))}
              onPick={() => onChange(customBackground(id))}
            />
            <IconButton
              icon="close"
              size={12}
              className="bg-delete"
              label="Удалить картинку из библиотеки"
              onClick={() => remove(id)}
            />
          </div>
        ))}
        <Button
          icon="plus"
          className="bg-upload"
          disabled={busy}
          onClick={importOwn}
          {...tip('PNG, JPEG, WebP или AVIF до 24 МБ')}
        >
          Загрузить
        </Button>
      </List>
      {pictures.length === 0 && (
        <Hint>Картинка ужимается и хранится в ~/.yeltocode/backgrounds — оригинал остаётся на месте.</Hint>
      )}
      {noInherit && <DrawingSliders />}
      {error && <Notice kind="fail">{error}</Notice>}
    </Dialog>
  )
}

function DrawingSliders() {
  const { backgroundDim, backgroundBlur, paneOpacity } = useSettingsStore(({ settings }) => settings)
  const { update } = useSettingsStore.getState()
  const dim = Math.round(backgroundDim * 100)
  const blur = Math.round(backgroundBlur)
  const opacity = Math.round(paneOpacity * 100)
  return (
    <>
      <ListHeading>Как показывать</ListHeading>
      <Slider
        label={`Затемнение — ${dim}%`}
        min={0}
        max={90}
        value={dim}
        onChange={(position) => update({ backgroundDim: position / 100 })}
      />
      <Slider
        label={`Размытие — ${blur} px`}
        min={0}
        max={24}
        value={blur}
        onChange={(position) => update({ backgroundBlur: position })}
      />
      <Slider
        label={`Прозрачность панелей — ${Math.round((1 - paneOpacity) * 100)}%`}
        min={60}
        max={100}
        value={opacity}
        onChange={(position) => update({ paneOpacity: position / 100 })}
      />
      <Hint>
        Размытие работает только для своих картинок. У картинок затемнение не опускается ниже 35% — иначе вывод
        терминалов перестаёт читаться.
      </Hint>
    </>
  )
}
