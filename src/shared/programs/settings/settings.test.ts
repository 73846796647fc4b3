import { describe, expect, it } from 'vitest'
import { type AppSettings, defaults, normalizeSettings, SETTINGS_KEYS, sessionBridgeOf } from './index.ts'

describe('settings record', () => {
  it('is complete for any input', () => {
    for (const input of [null, 42, [], 'text', undefined]) expect(normalizeSettings(input)).toStrictEqual(defaults)
    expect(normalizeSettings({ shell: '  ', voiceDeviceId: '' })).toStrictEqual(defaults)
    expect(Object.keys(defaults).slice(0, 4)).toEqual(['claudeCmd', 'codexCmd', 'opencodeCmd', 'controlPort'])
    expect(Object.keys(defaults).at(-1)).toBe('yeltAllowFiles')
  })

  it.each<[Record<string, unknown>, Partial<AppSettings>]>([
    [{ fontSize: '14' }, { fontSize: 14 }],
    [{ fontSize: 40 }, { fontSize: 32 }],
    [{ fontSize: 12.5 }, { fontSize: 13 }],
    [{ fontSize: null }, { fontSize: 8 }],
    [{ fontSize: 'abc' }, { fontSize: 13 }],
    [{ fontSize: [20] }, { fontSize: 13 }],
    [{ scrollback: 0 }, { scrollback: 0 }],
    [{ scrollback: '0' }, { scrollback: 200 }],
    [{ scrollback: 100000 }, { scrollback: 50000 }],
    [{ controlPort: 0 }, { controlPort: 1 }],
    [{ soundVolume: 2 }, { soundVolume: 1 }],
    [{ soundVolume: '0.5' }, { soundVolume: 0.6 }],
    [{ backgroundDim: '0.3' }, { backgroundDim: 0.3 }],
    [{ backgroundDim: 1 }, { backgroundDim: 0.9 }],
    [{ shell: ' zsh ' }, { shell: ' zsh ' }],
    [{ shotHotkey: '' }, { shotHotkey: '' }],
    [{ browserSearchUrl: 'https://example.com/' }, { browserSearchUrl: defaults.browserSearchUrl }],
    [{ quickBarItems: [] }, { quickBarItems: [] }],
    [{ quickBarItems: [' a ', 'a', 5, ''] }, { quickBarItems: ['a'] }],
    [
      { limitsHidden: Array.from({ length: 70 }, (_, i) => `k${i}`) },
      { limitsHidden: expect.objectContaining({ length: 64 }) },
    ],
    [{ quickBarCounts: { a: '3.6', b: 0, c: -1, d: 5_000_000 } }, { quickBarCounts: { a: 4, d: 1_000_000 } }],
    [{ hotkeys: { x: ' Ctrl+K ', y: 'K'.repeat(65) } }, { hotkeys: { x: 'Ctrl+K' } }],
    [{ paneSleepMin: 10 }, { paneSleepMin: 5 }],
    [{ paneSleepMin: 10, paneSleepV3: true }, { paneSleepMin: 10 }],
    [{ paneSleepMin: 30, paneSleepV2: true }, { paneSleepMin: 30 }],
    [{ paneSleepMin: 30 }, { paneSleepMin: 5, paneSleepV2: true, paneSleepV3: true }],
    [{ paneSleepMin: 45 }, { paneSleepMin: 45 }],
    [{ commanderBrainEnabled: false }, { yeltEnabled: false }],
    [{ commanderBrainEnabled: false, yeltEnabled: true }, { yeltEnabled: true }],
    [{ commanderModel: ' opus ' }, { yeltModel: 'opus' }],
    [{ commanderModel: 'opus', yeltModel: '' }, { yeltModel: '' }],
    [
      { sessionBridge: { maxCarryMessages: 5 } },
      { sessionBridge: { ...defaults.sessionBridge, maxCarryMessages: 20 } },
    ],
    [{ sessionBridge: 'on' }, { sessionBridge: defaults.sessionBridge }],
    [
      { claudeEffort: 'ultra', yeltEffort: 'ultra' },
      { claudeEffort: '', yeltEffort: 'medium' },
    ],
  ])('%j', (input, expected) => {
    const settings = normalizeSettings(input)
    expect(settings).toMatchObject(expected)
    expect(normalizeSettings(settings)).toStrictEqual(settings)
  })

  it('shares no list or map with its input or the defaults', () => {
    const settings = normalizeSettings(defaults)
    for (const key of SETTINGS_KEYS) {
      if (typeof defaults[key] === 'object') expect(settings[key]).not.toBe(defaults[key])
    }
    expect(settings.voiceVocabulary[0]).not.toBe(defaults.voiceVocabulary[0])
    expect(sessionBridgeOf(settings)).not.toBe(settings.sessionBridge)
  })

  it('cleans the voice vocabulary', () => {
    const { voiceVocabulary } = normalizeSettings({
      voiceVocabulary: [
        { id: 'a', text: ' два\n слова ', aliases: ['x', 'x', 4], enabled: false },
        { id: 'a', text: 'second' },
        { text: 'no id', workspaceId: 'w1' },
        { id: 'empty', text: ' ' },
        null,
      ],
    })
    expect(voiceVocabulary).toStrictEqual([
      { id: 'a', text: 'два слова', aliases: ['x'], enabled: false },
      { id: 'term-2', text: 'no id', aliases: [], workspaceId: 'w1', enabled: true },
    ])
  })
})
