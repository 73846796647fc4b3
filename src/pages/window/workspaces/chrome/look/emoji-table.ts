export interface Emoji {
  /** The emoji itself. */
  e: string
  /** The words that find the emoji: Russian ones, then English ones. The first is its name. */
  k: string
}

export interface EmojiGroup {
  id: string
  title: string
  items: readonly Emoji[]
}

/** One emoji a line, its keywords behind it. */
const group = (id: string, title: string, lines: string): EmojiGroup => ({
  id,
  title,
  items: lines
    .trim()
    .split('\n')
    .map((line) => {
      const [e = '', ...words] = line.trim().split(' ')
      return { e, k: words.join(' ') }
    }),
})

export const EMOJI_GROUPS: readonly EmojiGroup[] = [
  group(
    'work',
    'Работа',
    `
    🚀 ракета запуск релиз rocket launch
    🎯 цель мишень target goal
    📁 папка каталог folder
    📂 открытая папка open folder
    🗂️ картотека разделы dividers index
    🗃️ архив коробка archive box
    📦 посылка пакет package box
    📝 заметка запись note memo
    📄 документ страница document page
    📋 список планшет clipboard list
    📌 кнопка закреп pin pushpin
    📍 метка место location pin
    📎 скрепка вложение paperclip attach
    🏷️ ярлык тег label tag
    🔖 закладка метка bookmark
    ✅ готово галочка done check
    ☑️ отмечено флажок checkbox
    📅 календарь дата calendar date
    🗓️ планировщик расписание schedule planner
    ⏰ будильник срок alarm deadline
    ⏳ часы ожидание hourglass wait
    🕒 время часы time clock
    📈 рост график chart growth
    📉 спад график chart decline
    📊 диаграмма отчёт chart report
    💡 идея лампочка idea bulb
    💰 деньги мешок money budget
    💳 карта оплата card payment
    🧾 чек счёт receipt invoice
    💼 портфель работа briefcase business
    🏆 кубок победа trophy win
    🥇 медаль первый medal first
    📚 книги учёба books study
    📖 книга чтение book read
    ✏️ карандаш правка pencil edit
    📣 рупор анонс megaphone announce
  `,
  ),
  group(
    'tech',
    'Технологии',
    `
    💻 ноутбук код laptop code
    🖥️ компьютер монитор desktop computer
    ⌨️ клавиатура ввод keyboard
    🖱️ мышь указатель mouse
    🖨️ принтер печать printer
    📱 телефон мобильный phone mobile
    ☎️ аппарат звонок telephone call
    🤖 робот бот агент robot bot
    🧠 мозг интеллект brain ai
    🛠️ инструменты ремонт tools repair
    🔧 ключ настройка wrench fix
    🔨 молоток сборка hammer build
    ⚙️ шестерёнка настройки gear settings
    🔩 болт деталь bolt nut
    🧱 кирпич основа brick block
    🏗️ стройка кран construction crane
    🐛 баг ошибка bug
    🔍 поиск лупа search
    🔬 микроскоп исследование microscope research
    🧪 пробирка тест test lab
    ⚗️ колба опыт alembic experiment
    🧬 днк геном dna
    📡 антенна связь antenna signal
    🛰️ спутник орбита satellite
    🌐 сеть интернет web network
    🔗 ссылка цепь link chain
    💾 дискета сохранить save floppy
    💿 диск данные disc data
    🗄️ хранилище база storage database
    🔋 батарея заряд battery power
    🔌 розетка плагин plug plugin
    ⚡ молния быстро lightning fast
    🔒 замок защита lock security
    🔓 открыто доступ unlock access
    🔑 ключ пароль key password
    🛡️ щит безопасность shield protection
    🎛️ пульт регуляторы controls knobs
    🎚️ ползунок уровень slider level
    🔘 переключатель кнопка radio button
    📷 камера фото camera
    🎥 видеокамера запись video
    🧲 магнит притяжение magnet
  `,
  ),
  group(
    'signs',
    'Символы',
    `
    🔴 красный круг red circle
    🟠 оранжевый круг orange circle
    🟡 жёлтый круг yellow circle
    🟢 зелёный круг green circle
    🔵 синий круг blue circle
    🟣 фиолетовый круг purple circle
    ⚫ чёрный круг black circle
    ⚪ белый круг white circle
    🟥 красный квадрат red square
    🟧 оранжевый квадрат orange square
    🟨 жёлтый квадрат yellow square
    🟩 зелёный квадрат green square
    🟦 синий квадрат blue square
    🟪 фиолетовый квадрат purple square
    ❤️ сердце любовь heart love
    🧡 оранжевое сердце orange heart
    💚 зелёное сердце green heart
    💙 синее сердце blue heart
    💜 фиолетовое сердце purple heart
    ⭐ звезда избранное star favorite
    🌟 сияние звезда glowing star
    ✨ блёстки искры магия sparkles
    🔥 огонь горит fire hot
    💥 взрыв удар explosion boom
    💯 сотня отлично hundred perfect
    ❗ восклицание важно important
    ⚠️ внимание опасность warning
    ❓ вопрос помощь question help
    ✔️ галка верно check
    ❌ крест нет cross no
    ➕ плюс добавить plus add
    ⛔ запрет стоп stop forbidden
    ♻️ переработка цикл recycle
    ♾️ бесконечность предел infinity
    🔔 колокольчик уведомление bell
    🏁 финиш флаг finish flag
    🚩 флаг проблема red flag
    💎 алмаз ценность gem diamond
  `,
  ),
  group(
    'nature',
    'Природа',
    `
    🌱 росток начало sprout seedling
    🌿 трава ветка herb branch
    🍀 клевер удача clover luck
    🌳 дерево лес tree
    🌲 ель хвоя evergreen
    🌴 пальма тропики palm
    🌵 кактус пустыня cactus
    🍁 клён осень maple autumn
    🍄 гриб лес mushroom
    🌸 сакура весна blossom
    🌹 роза цветок rose flower
    🌻 подсолнух лето sunflower
    🌷 тюльпан цветок tulip
    ☀️ солнце ясно sun
    ⛅ облачно погода cloudy weather
    ☁️ облако небо cloud
    🌧️ дождь ливень rain
    ⛈️ гроза буря thunderstorm
    ❄️ снежинка холод snow cold
    🌈 радуга цвета rainbow
    🌙 луна ночь moon night
    🪐 планета сатурн planet saturn
    ☄️ комета космос comet
    🌍 земля мир earth world
    🌊 волна море wave sea
    💧 капля вода drop water
    🏔️ гора вершина mountain
    🌋 вулкан лава volcano
  `,
  ),
  group(
    'animals',
    'Животные',
    `
    🐱 кот кошка cat
    🐶 пёс собака dog
    🦊 лиса рыжая fox
    🐺 волк стая wolf
    🐻 медведь бурый bear
    🐼 панда бамбук panda
    🐨 коала эвкалипт koala
    🐯 тигр полосы tiger
    🦁 лев грива lion
    🐮 корова бык cow
    🐷 свинья поросёнок pig
    🐸 лягушка жаба frog
    🐵 обезьяна мартышка monkey
    🐔 курица петух chicken
    🐧 пингвин линукс penguin linux
    🦉 сова ночь owl
    🦅 орёл птица eagle
    🦆 утка отладка duck
    🐝 пчела улей bee
    🦋 бабочка крылья butterfly
    🐌 улитка медленно snail slow
    🐢 черепаха панцирь turtle
    🐍 змея питон snake python
    🐙 осьминог щупальца octopus
    🐳 кит докер whale docker
    🕊️ голубь мир dove peace
    🦄 единорог сказка unicorn
    🐉 дракон огонь dragon
  `,
  ),
  group(
    'food',
    'Еда',
    `
    ☕ кофе перерыв coffee break
    🍵 чай чашка tea
    🧃 сок коробка juice
    🍺 пиво кружка beer
    🍷 вино бокал wine
    🍕 пицца кусок pizza
    🍔 бургер котлета burger
    🍟 картошка фри fries
    🌮 тако мексика taco
    🍣 суши рыба sushi
    🍜 лапша суп noodles
    🥗 салат зелень salad
    🧀 сыр ломтик cheese
    🍞 хлеб буханка bread
    🥐 круассан выпечка croissant
    🍎 яблоко красное apple
    🍋 лимон кислый lemon
    🍌 банан жёлтый banana
    🌶️ перец острый pepper hot
    🍓 клубника ягода strawberry
    🍒 вишня черешня cherry
    🍪 печенье куки cookie
    🍩 пончик глазурь donut
    🎂 торт праздник cake birthday
  `,
  ),
  group(
    'people',
    'Люди',
    `
    😀 улыбка радость smile happy
    😂 смех слёзы laugh
    😎 круто очки cool
    🤓 умник очки nerd
    🤔 думает вопрос thinking
    😴 сон спит sleep
    😱 ужас страх scream
    😡 злость гнев angry
    🥳 праздник вечеринка party
    🤯 взрыв мозга mind blown
    😇 ангел нимб angel
    👻 призрак привидение ghost
    👽 пришелец инопланетянин alien
    💀 череп смерть skull
    👍 хорошо палец like
    👎 плохо палец dislike
    👏 аплодисменты браво clap
    🙏 спасибо просьба thanks please
    💪 сила мышцы strong muscle
    🤝 договор рукопожатие handshake deal
    👀 глаза смотрю eyes look
    👑 корона король crown king
    🧙 волшебник маг wizard
    🥷 ниндзя скрытность ninja
    🧑‍💻 разработчик программист developer
    🧑‍🚀 космонавт астронавт astronaut
  `,
  ),
  group(
    'places',
    'Места и транспорт',
    `
    🏠 дом главная home house
    🏢 офис здание office building
    🏭 завод фабрика factory
    🏪 магазин лавка shop store
    🏦 банк финансы bank
    🏖️ пляж отдых beach vacation
    🏫 школа учёба school
    🏰 замок крепость castle
    🏝️ остров отпуск island
    🗺️ карта план map
    🧭 компас направление compass
    🚗 машина автомобиль car
    🚕 такси поездка taxi
    🚌 автобус маршрут bus
    🚂 поезд паровоз train
    ✈️ самолёт полёт plane flight
    🚢 корабль судно ship
    ⛵ парусник яхта sailboat
    🚲 велосипед спорт bicycle
    🛸 тарелка нло ufo
  `,
  ),
  group(
    'fun',
    'Развлечения',
    `
    🎮 игра геймпад game gamepad
    🕹️ джойстик аркада joystick arcade
    🎲 кубик случай dice random
    ♟️ шахматы пешка chess pawn
    🃏 джокер карты joker cards
    🧩 пазл модуль puzzle
    🎵 нота музыка music note
    🎧 наушники звук headphones
    🎸 гитара рок guitar
    🎹 пианино клавиши piano
    🥁 барабан ритм drum
    🎤 микрофон голос microphone
    🎬 кино дубль movie clapper
    🎞️ плёнка кадры film
    📸 снимок вспышка photo
    🎨 палитра дизайн art design
    🎭 театр маски theater
    ⚽ футбол мяч football soccer
    🏀 баскетбол мяч basketball
    🎾 теннис мяч tennis
    🎁 подарок сюрприз gift
    🎉 хлопушка праздник party tada
    🎈 шарик день balloon
    🖼️ картина рамка picture frame
  `,
  ),
]

export const EMOJI_ALL: readonly Emoji[] = EMOJI_GROUPS.flatMap(({ items }) => items)
