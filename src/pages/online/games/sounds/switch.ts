import { ofApplication } from '#pages/kit/system'

const KEY = 'yelto_games_sound'

export const soundOn = (): boolean => ofApplication.read(KEY) !== 'off'

export const setSoundOn = (on: boolean): boolean => ofApplication.write(KEY, on ? 'on' : 'off')
