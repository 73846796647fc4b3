import type { Handlers, SettingsChange } from '#bridge'
import type { AppPage } from '#desktop'
import { loadClaudeConfig, saveClaudeConfig } from '#main/platform'
import type { Services } from '../services.ts'
import { record, text, textOnly, texts } from './arguments.ts'

export function storedRequests({ state, settings, applySettings, profiles, pages, checkDeps }: Services) {
  state.onStateSaveResult((problem) => pages.broadcast('state:save-result', problem ?? null))

  return {
    'state:load': () => state.loadState(),
    'state:retrySave': () => state.flush(),
    'state:save': ([saved], sender) => {
      if (state.saveState(saved)) pages.broadcast('state:changed', saved, sender)
    },

    'settings:load': () => settings.loadSettings(),
    'settings:save': async ([change], sender) => {
      const saved = await settings.saveSettings(record(change) as SettingsChange)
      applySettings(saved)
      pages.broadcast('settings:changed', saved, sender)
      return saved
    },

    'profiles:list': () => profiles.list(),
    'profiles:size': ([id]) => profiles.size(text(id)),
    'profiles:create': ([wanted]) => {
      const { name, emoji, copyFrom, categories } = record(wanted)
      return profiles.create({
        name: text(name),
        emoji: textOnly(emoji) ?? '',
        copyFrom: textOnly(copyFrom),
        categories: texts(categories),
      })
    },
    'profiles:rename': ([change]) => {
      const { id, name, emoji } = record(change)
      return profiles.rename({ id: text(id), name: text(name), emoji: textOnly(emoji) })
    },
    'profiles:delete': ([id]) => profiles.delete(text(id)),
    'profiles:copy': ([wanted]) => {
      const { from, to, categories } = record(wanted)
      return profiles.copy({ from: text(from), to: text(to), categories: texts(categories) })
    },
    'profiles:reveal': ([id]) => profiles.reveal(text(id)),
    'profiles:switch': ([id]) => profiles.switch(text(id)),

    'deps:check': () => checkDeps(),

    'claude:configLoad': loadClaudeConfig,
    'claude:configSave': ([patch]) => {
      const { model, permissionMode, effortLevel, theme } = record(patch)
      return saveClaudeConfig({
        model: textOnly(model),
        permissionMode: textOnly(permissionMode),
        effortLevel: textOnly(effortLevel),
        theme: textOnly(theme),
      })
    },
  } satisfies Handlers<AppPage>
}
