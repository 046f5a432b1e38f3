/*
 * Holds the plans of the demo's group chats: who is in them, how much older talk to generate, and
 * a hand-written script for the newest part. `sealDemo` turns each plan into an encrypted chat and
 * finds it again by its `key` when it fills folders and alerts. The texts are therefore data that
 * other code depends on, and editing them also changes the hash that names the cached demo.
 */
import type { ChatPlan } from './chats';

/**
 * Everybody in Studio and in IT help. The latter puts Taras first and filters him out of the rest,
 * so that he is not listed twice. A login added here joins both chats.
 */
const ALL = ['olena', 'marcus', 'sofia', 'daniel', 'andrii', 'grace', 'taras', 'priya', 'iryna', 'tom', 'maksym', 'helen'];

/**
 * Scripts run from the oldest block to the newest, and `@` opens a block with its age. `^movement`
 * answers an earlier message by a word from it, here "Any movement in the west gable?", so
 * rewording that message can break the link. Votes in braces count options from 0: in Studio, 2 is
 * Friday evening. Keys must be unique, also among the direct chats, because all share one map. The
 * icons of topics must be among those the site accepts, and the first plan also serves the time
 * zone test.
 */
export const GROUPS: readonly ChatPlan[] = [
  {
    key: 'studio',
    title: 'Studio',
    photo: 'harbour',
    people: ALL,
    admins: ['iryna'],
    past: { talk: ['work'], messages: 10_000, days: 540 },
    pinned: ['marcus', 'olena'],
    script: `
@ 2d 09:10
iryna: Good morning! Today is the fire drill. At eleven, please don't hide in the kitchen.
tom: I would never.
helen: Tom. You hid in the kitchen last year.
tom: I was rescuing the biscuits. {😂 helen daniel sofia priya marcus; ❤️ iryna}
@ 2d 11:25
iryna: Four minutes ten. New record 👏 {👏 grace taras daniel andrii}
@ 1d 10:02
olena: Колеги, велика новина: **нас обрали для річкового вокзалу в Києві!** 🎉
olena: And for everybody in Leeds: we won the river station. The whole building, from the cellar to the clock tower. {🎉 marcus daniel grace priya tom helen; ❤️ sofia andrii iryna maksym taras}
# pin
andrii: Ура! Три роки чекали.
marcus: Congratulations to the whole team! I still remember the first sketch on that napkin.
sofia: I still have the napkin.
sofia: [album street:4 harbour:9 stairs:2] And this is what we get to work with
priya: The staircase!! {😮 marcus helen}
grace >napkin: I need about an hour with whoever wrote the cost estimate. In a good way.
andrii >napkin: That was me. Bring coffee.
olena >napkin: Серветку треба повісити в рамці в касовій залі.
helen: [link We won the river station | One building, two cities and a clock that stands still: how the studio will bring it back. | Tessarine News | harbour] It's out! https://news.tessarine.example/river-station
@ 1d 15:40
iryna: [poll] When do we celebrate? | Thursday evening | Friday lunch | Friday evening {0 marcus tom; 1 grace priya iryna; 2 olena sofia andrii taras daniel helen}
taras: П'ятниця, вечір. Я принесу колонку.
helen: Friday evening it is. I'll write a few lines for the website, @olena, can you send me one sentence with feeling in it?
olena ^feeling: "We are giving the river its front door back."
helen: …that's the headline. {🔥 marcus priya sofia}
@ 70m
daniel: Small thing: the lorry with the lime comes through the yard at two. Please move your bikes.
# unread marcus
tom: Moved.
priya: Moved!
iryna: Whose is the green one?
maksym: Мій, уже біжу
daniel: Thank you 🙏
@ 22m
sofia: The first colour test for the ticket hall is up on the wall, come and argue
sofia: [photo paint 3] Second from the left is my favourite, but I won't influence anybody {👍 helen; ❤️ olena iryna}
grace: Second from the left.
tom: Second from the left.
helen: [deleted]
@ 4m
olena: Маркусе, коли матимеш хвилинку, зайди на дзвінок щодо даху млина
`,
  },
  {
    key: 'mill',
    title: 'Mill House',
    photo: 'mill',
    people: ['marcus', 'olena', 'daniel', 'sofia', 'andrii', 'grace', 'tom', 'priya'],
    admins: ['marcus', 'daniel'],
    past: { talk: ['work'], messages: 420, days: 200 },
    pinned: ['marcus'],
    topics: [
      { key: 'roof', title: 'Roof', icon: '🛠️', by: 'daniel', pinned: true, past: 90 },
      { key: 'windows', title: 'Windows', icon: '🎨', by: 'sofia', past: 70 },
      { key: 'budget', title: 'Budget', icon: '📊', by: 'grace', past: 40 },
      { key: 'wheel', title: 'The mill wheel', icon: '💡', by: 'tom', past: 25 },
      { key: 'survey', title: 'Survey (done)', icon: '📚', by: 'priya', closed: true, past: 30 },
    ],
    script: `
@ 3d 13:05
# topic general
daniel: Site meeting notes are in the folder. Short version: dry, on time, and the pigeons have moved out.
marcus: In that order of importance? {😂 daniel tom}
@ 1d 09:20
# topic windows
sofia: The sample window is back from the joiner
sofia: [photo mill 2] Third floor, second from the right. You can hardly tell which one is new.
tom: I can. It's the one that closes. {😂 sofia daniel marcus; ❤️ priya}
olena: Чудова робота. Можна показати замовнику?
sofia ^показати: Так, у четвер о другій
# unread marcus
priya: The photographs from 1908 show six panes, not eight. I'll bring them along.
@ 1d 14:00
# topic budget
grace: The new estimate for the slates is in.
grace: [file Slates estimate.csv] Welsh is dearer, but it lasts three times as long.
marcus: Then Welsh is cheaper.
grace: I was hoping you'd say that. {👍 marcus daniel}
@ 5h
# topic wheel
tom: It turns! Listen to that:
tom: [voice 6]
marcus: After ninety years! {🎉 tom daniel; ❤️ olena sofia}
@ 95m
# topic roof
daniel: Ridge beam is in. Tom measured twice, cut once, and then measured again to enjoy it.
daniel: [album roof:1 roof:4 mill:7 hills:3] The view alone is worth the climb
# pin
marcus: Beautiful. Any movement in the west gable?
daniel ^movement: Two millimetres since March. I'd like you to have a look at the numbers.
# unread marcus
daniel: [file West gable readings.csv] Here they are
andrii: Два міліметри це в межах норми, але я б поставив ще один датчик
@ 9m
daniel: @marcus can you say yes or no to the extra sensor today?
`,
  },
  {
    key: 'station',
    title: 'Річковий вокзал',
    photo: 'street',
    people: ['olena', 'marcus', 'sofia', 'andrii', 'taras', 'maksym', 'iryna'],
    admins: ['andrii'],
    past: { talk: ['work'], messages: 260, days: 120 },
    script: `
@ 1d 10:30
andrii: Перший обмір у понеділок. Беріть теплі куртки, з річки дме.
maksym: Сканер заряджений, штатив шукаю.
iryna: Штатив у мене під столом, бо хтось казав «на хвилинку».
maksym: Дякую, @iryna! {😂 sofia taras andrii}
@ 6h
maksym: Ми всередині. Годинник на вежі стоїть на пів на сьому.
maksym: [photo stairs 6] А це парадні сходи. Мармур цілий!
sofia: Я не дихаю {❤️ iryna andrii; 😮 taras}
olena: Обережно з поруччям, воно ще від першого архітектора.
marcus ^поруччям: [quote поруччям] Is that the original handrail?
andrii ^rail: Yes, 1961, one piece of oak. We checked twice.
@ 48m
# unread marcus
taras: Дроти в касовій залі краще не чіпати. Я серйозно.
andrii: Знеструмлено, але не чіпаємо.
maksym: [was: Точна висота зали 9,2 м] Точна висота зали 9,24 м
`,
  },
  {
    key: 'lunch',
    title: 'Обід 🍲',
    photo: 'lunch',
    people: ['iryna', 'marcus', 'olena', 'sofia', 'taras', 'maksym', 'andrii'],
    past: { talk: ['lunch'], messages: 300, days: 300, only: 'uk' },
    muted: ['marcus'],
    script: `
@ 1d 11:45
iryna: Сьогодні борщ і пампушки!
marcus: Буду! {👏 iryna olena; ❤️ sofia}
sofia: Маркусе, твоя українська щодня краща.
marcus: Дякую. The teacher is the soup.
iryna: [photo lunch 2] Доказ
@ 55m
# unread marcus
iryna: [poll multiple] Що замовляємо на п'ятницю? | Вареники | Деруни | Піца | Суші {0 iryna olena andrii; 1 iryna taras; 2 maksym}
sofia: Вареники, і крапка.
`,
  },
  {
    key: 'football',
    title: 'Thursday football ⚽',
    photo: 'pitch',
    people: ['daniel', 'marcus', 'tom', 'taras', 'andrii', 'maksym'],
    past: { talk: ['football'], messages: 340, days: 420 },
    script: `
@ 2d 20:50
daniel: 6:5. Their goalkeeper is eleven years old.
tom: He has the reflexes of a cat.
taras: [photo pitch 1] Ось цей момент!
marcus: I'm the one lying down. {😂 daniel tom andrii maksym taras}
@ 3h
daniel: Thursday again?
maksym: Так!
andrii: Я буду
marcus: In, if my knee agrees. {🙏 daniel}
`,
  },
  {
    key: 'money',
    title: 'Finance 2026',
    people: ['grace', 'marcus', 'olena', 'iryna', 'daniel'],
    past: { talk: ['money'], messages: 220, days: 330 },
    timer: 2_419_200,
    script: `
@ 4d 16:10
grace: The books for the quarter are closed. Thank you all, nobody lost a single receipt.
olena: Ґрейс, ти диво. {❤️ grace}
grace: [file Quarter in one page.pdf] One page, as promised
@ 26h
grace: Marcus, I still need your train tickets from Hull.
marcus: They're in my other coat.
grace: They are always in your other coat.
marcus: On your desk now. {🙏 grace}
`,
  },
  {
    key: 'photos',
    title: 'Harbour Library: pictures',
    photo: 'books',
    people: ['helen', 'marcus', 'priya', 'sofia', 'tom', 'daniel'],
    past: { talk: ['friendly'], messages: 90, days: 150 },
    script: `
@ 6d 15:00
helen: I need three pictures for the opening. Show me your best ones!
priya: [photo books 1] The reading room, Tuesday morning
tom: [album harbour:3 harbour:5 books:4 stairs:8] Took these from the scaffolding before it came down
helen: Tom! These are wonderful. {❤️ priya sofia marcus; 🔥 daniel}
sofia: Third one for the poster, please
@ 3d 10:40
daniel: [photo cat 2] The new librarian has started
helen: Give her a badge {😂 priya sofia marcus tom; ❤️ helen}
marcus: She already outranks me.
`,
  },
  {
    key: 'help',
    title: 'IT help',
    people: ['taras', ...ALL.filter((login) => login !== 'taras')],
    past: { talk: ['it'], messages: 260, days: 360 },
    script: `
@ 5d 09:00
taras: Good morning. Tonight at eight the mail server moves. You will notice nothing.
@ 4d 08:55
taras: It moved. Did you notice something?
grace: Nothing.
taras: [was: Then I am happpy] Then I am happy. {👏 grace marcus iryna helen}
@ 28h
helen: My screen is upside down.
taras: Ctrl, Alt and the arrow up. If it happens again, run this:
\`\`\`
display --rotate normal --save
\`\`\`
helen: You're a wizard. {😂 tom priya}
`,
  },
  {
    key: 'books',
    title: 'Book club',
    photo: 'cat',
    people: ['priya', 'marcus', 'helen', 'olena', 'iryna', 'grace'],
    past: { talk: ['books'], messages: 160, days: 280 },
    script: `
@ 3d 19:30
priya: Chapter nine. The lighthouse keeper knew all along, didn't he?
helen: ||He wrote the letters himself|| {😮 priya grace iryna}
olena: Я так і думала з третьої сторінки!
grace: Some of us are on chapter four.
helen: I used the spoiler thing!
@ 30h
iryna: Наступна зустріч у четвер о сьомій, у мене вдома. Буде пиріг.
marcus: What do I bring?
iryna ^bring: Yourself. And the book, read.
`,
  },
  {
    key: 'theatre',
    title: 'Theatre staircase',
    photo: 'stairs',
    people: ['marcus', 'andrii', 'sofia', 'tom'],
    past: { talk: ['work'], messages: 180, days: 400 },
    archived: ['marcus', 'andrii', 'sofia', 'tom'],
    script: `
@ 40d 17:00
tom: Last step is in. All 84 of them.
andrii: Рахував особисто!
sofia: [photo stairs 4] Goodbye, beautiful thing
marcus: Thank you, everybody. I'll archive this chat and go up and down once more. {❤️ tom andrii sofia}
`,
  },
];
