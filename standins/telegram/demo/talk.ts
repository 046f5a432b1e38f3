/** The newest messages in Marcus's chats. `readScript` defines the format, and script.ts adds the contents that only Telegram has. */

export const MIRA = `
@ 9d 18:12
mira: Did you water the tomatoes?
marcus: I looked at them with great love.
mira: That is not the same thing, Marcus.
marcus ^tomatoes: Done now. Both of them send their regards.
@ 6d 12:31
mira: [photo lunch 4] New lunch place by the canal. The soup is the colour of a fire engine and I'd marry it
marcus: You're already taken
mira: By whom?
marcus: 😐 {😂 mira}
@ 4d 19:40
marcus: [album harbour:3 harbour:9 street:2 cat:5] From the walk back. The last one followed me for two streets.
mira: Is the last one now living with us
marcus: Define "living" {😂 mira; ❤️ mira}
mira: [sticker happy]
@ 2d 21:15
mira: Your mum asks whether we're coming on Sunday. I said yes, because I have seen her roast potatoes.
marcus: [was: Yes to potatos] Yes to potatoes
mira: [voice 24]
marcus: Listened twice. Yes, I'll fix the gate. Yes, I'll bring the ladder. No, I have not told your sister.
mira: [call answered 412]
@ 1d 17:50
mira: [link The slow train to Ribblehead | Two hours, one viaduct, no hurry at all. What to see from which side. | Weekends by Rail | hills] Look! https://weekends.example/ribblehead
marcus: Left side going up, right side coming back
mira: You've read it already?!
marcus: I've **been** it already. 1997, with Ned and a thermos of cold tea.
mira: [gif tea]
marcus: [emoji ❤️]
@ 3h
mira: [round]
marcus: You sound like you're inside the oven
mira: Practically. Three loaves, one of them a hedgehog.
@ 40m
marcus: Home by seven. Do we need anything?
mira: Milk, and the good butter
mira: not the butter you think is good
# unread marcus
mira: the good butter
@ 6m
mira: [photo cat 8] Somebody has been waiting for you since four
mira: Also: don't forget to call Ned back, he has *news*
`;

export const TARAS = `
@ 12d 19:05
taras: Привіт! Ти ще збираєшся на Говерлу в липні?
marcus: Привіт, Тарасе! So. Yes. Я вчу слова: «рюкзак», «дощ», «де ми?»
taras: Чудово. Останнє знадобиться найбільше 😄
taras: [photo hills 6] Торік було так. Праворуч видно стежку, ліворуч видно, як я її загубив.
@ 8d 20:44
taras: Знайшов старий приймач «Спідола», 1966 року. Працює!
marcus: Що ловить?
taras: Шум, трохи джазу і, здається, чийсь радіоняню {😂 marcus}
@ 5d 21:30
taras: [call missed]
taras: [call video missed]
marcus: Sorry! Був у погребі, без мережі. In the cellar.
taras: Нічого. Хотів показати, як світиться шкала.
taras: [video] Ось перевал, про який я казав
@ 2d 18:20
marcus: Хто веде групу другого дня?
taras: [contact hanna]
taras: Ганна знає кожен камінь. І кожен камінь знає Ганну.
taras: [place 48.1603 24.5003|База «Заросляк»|Підніжжя Говерли, Івано-Франківська область]
marcus: Зберіг. Дякую!
@ 35m
taras: [live 48.1602 24.5001]
taras: Вийшов на розвідку, можеш стежити. Якщо крапка стоїть, я п'ю каву.
marcus: Вона вже стоїть
taras: [sticker cup]
`;

export const SAVED = `
@ 30d 09:10
marcus: Boiler: 1.4 bar is fine, 0.8 is not. Tap is behind the blue towel.
@ 21d 22:02
marcus: [file Handrail section.pdf] For the shed as well, if nobody is looking
@ 14d 08:30
marcus: **Кілька слів на щодень**
стежка – path
перевал – pass
обережно – careful
ще по одній? – Taras will explain
@ 11d 20:10
marcus: [from Gwen Hartley] Kit list: map, whistle, dry socks, drier humour
@ 4d 07:55
marcus: [photo plan 7] The shed. Scale: hopeful
marcus: Wood: 11 boards at 2.40 m, 4 posts, \`60 mm\` screws, patience
@ 2d 19:00
marcus: https://weekends.example/ribblehead
@ 20h
marcus: Mira's ring size: ||M and a half|| (do NOT read this aloud)
`;

export const SWITCHBOARD = `
@ 3m
switchboard: Hello! I'm the switchboard: write to me and things happen here, as if other people had done them.
switchboard: **Try these**
/say Mira Hello!
/type Taras
/photo Mira
/flood Family 20
/call Mira
/offline and /online

/help lists all. A leading /in 3 waits three seconds, so that you can open a chat first.
`;

export const FAMILY = `
@ 40d 18:00
june: [title Reeds and roots]
@ 16d 19:20
june: Good evening everyone. Is this the one with the pictures?
ned: Yes Mum
june: [photo books 3] My new shelf. Walter put it up. It only leans a little.
walter: The house leans. The shelf is straight.
marcus: As an engineer: it's the photo that leans {❤️ june; 😂 ned mira}
@ 9d 20:10
mira: [poll] What do we bring on Sunday? | Potato salad | The lemon cake | Both, obviously {2 june mira walter; 1 ned; 2 marcus}
ned: I voted with my stomach
@ 5d 11:12
walter: Does anyone have my good spirit level?
marcus: Which one is the good one?
walter: The one that is not here.
ned: [sticker laugh]
@ 3d 17:45
mira: [album lunch:1 lunch:7 lunch:9] Trial run for Sunday. Judge gently.
june: They look too good to eat. I will manage.
@ 1d 19:30
ned: [dice 🎲 6]
ned: Six! So Marcus brings the wine.
marcus: That was never the rule
walter: It is now. {👍 ned june mira}
@ 2h
# pin
june: **Sunday, one o'clock.** Bring slippers, the floor is new.
# unread marcus
ned: Right. I have news and I'm not telling it in a group chat.
june: Edward Reed.
@ 25m
ned: On Sunday, Mum! ☀️
`;

export const GWEN = `
@ 10d 08:05
gwen: Morning! Could you lead the short group on Saturday? Seven people, one dog, no complaints (the dog).
marcus: Gladly. Which way round?
gwen: [file West gable readings.csv] Never mind that, wrong file. I seem to have your work in my bag again?
marcus: That explains the map I found in mine {😂 gwen}
@ 7d 16:48
gwen: Seven out, seven back. That's a record for you.
marcus: Eight back. We picked up Desmond.
@ 1d 09:20
gwen: [voice 6]
marcus: Bring the long rope, understood
gwen: I said **soap**. But do bring the rope.
`;

export const HANNA = `
@ 2d 19:02
hanna: Добрий вечір, Маркусе! Тарас каже, ви йдете з нами в липні.
marcus: Добрий вечір! Так. Повільно, але йду.
hanna: Повільно – це правильно. Швидкі не бачать чорниць.
hanna: [photo hills 12] Ось наш другий день. Підйом 600 метрів, потім борщ.
marcus: За борщ дійду навіть задом наперед {😂 hanna}
@ 5h
hanna: Візьміть дощовик, навіть якщо прогноз добрий. Особливо якщо добрий.
`;

export const PRIYA = `
@ 3d 12:05
priya: Are you at the library talk on Thursday?
marcus: Saving you a seat. Third row, near the biscuits.
priya: This is why you're my favourite colleague outside work
@ 7h
# unread marcus
priya: Thursday moved to Friday! Same biscuits.
`;

export const LUCA = `
@ 20d 10:30
luca: Hi, I saw your advert for the bicycle. Is it still there?
marcus: It is! 56 cm frame, new chain, honest rust.
luca: [photo street 4] I could come by after work. Is it near here?
marcus: Two corners on. Ring twice, the first one only wakes the cat.
@ 18d 20:15
luca: It rides like a dream. Thank you!
marcus: Enjoy it! It likes hills more than I do. {❤️ luca}
`;

export const WALKERS = `
@ 3d 18:30
gwen: **Saturday: Ilkley Moor, the long way**
Meet 9:15 at the station clock. 14 km, 420 m up, one stile that thinks it's a wall.
# pin
gwen: Lifts from town: ask Idris, he has five seats and four seat belts… I mean five.
idris ^seats: FIVE seat belts. Gwen.
farah: In! And I'm bringing the flapjacks 🥾 {❤️ gwen idris callum; 🔥 marcus}
callum: Is the stream crossable after all that rain?
gwen: It's crossable. You may be wetter afterwards.
@ 2d 20:05
callum: [photo hills 15] Checked it just now. Stepping stones are out, my left foot is not.
idris: [sticker rain]
marcus: I'll bring the rope {👍 gwen farah}
gwen: It's always the rope with you
@ 1d 08:50
farah: [gif rain]
ned: I am wearing shorts and nobody can stop me
gwen: Noted in the accident book, in advance.
@ 4h
idris: [photo hills 21] Back down. Not one umbrella lost!
farah: [album hills:22 hills:23 harbour:12] The three faces of one afternoon
# unread marcus
gwen: Thank you all for a lovely day. Next one is the Chevin, date to follow.
callum: @marcus_reed you left your thermos in my car
@ 50m
callum: It's still warm, by the way. What *is* that thermos?
farah: Engineer's secret
`;

export const FLAT_HUNT = `
@ 260d 18:20
marcus: [photo street 9] Second floor, sea view if you stand on the sink
mira: And the kitchen?
marcus: The kitchen IS the sink
@ 251d 20:00
mira: We got the one with the crooked door!!
marcus: [sticker party]
`;

export const SECRET = `
@ 2d 21:40
mira: This one disappears, right?
marcus: In a week. Like my sense of direction.
mira: Good. Then: the surprise for your dad is in the boot of MY car
@ 1d 20:12
marcus: Is it the spirit level
mira: It is THREE spirit levels
@ 5h
mira: [photo plan 9] And this is where it goes
`;

export const TEA = `
@ 6d 09:00
marcus: /start
@ 6d 09:01
marcus: Whose turn is it?
`;

export const LEEDS = `
@ 24d 08:00
luca: [photo harbour 11] Six in the morning. The city has not put its face on yet.
@ 19d 17:30
luca: [album street:12 street:14 street:17 mill:6] One street, four evenings
@ 15d 12:00
luca: **Open walk on the 14th.** Bring any camera, also the one in your phone. We meet under the clock and end where the light does.
@ 12d 18:45
luca: [video] No edit, no music, just legs
@ 8d 09:20
luca: [photo hills 18] The moor, pretending to be the sea
@ 5d 19:05
luca: [poll] Which one goes on the calendar? | Harbour at six | The four evenings | The moor | The cat, obviously {0 mira farah; 1 hanna; 2 gwen idris; 3 ned june marcus priya callum}
@ 2d 17:15
luca: [photo cat 12] The real owner of Granary Wharf {❤️ mira ned farah hanna; 😂 june; 🔥 marcus}
# unread marcus
@ 3h
luca: [photo harbour 19] Tonight. Nobody asked for this much pink. {🔥 farah callum gwen; ❤️ mira}
`;

/** Comments under the channel's newest posts. The newest post comes first. */
export const COMMENTS: readonly (readonly [from: string, words: string])[][] = [
  [
    ['farah', 'I was there! I have the same picture with my thumb in it'],
    ['ned', 'Pink is a strong word for "end of the world"'],
    ['luca', 'Three minutes later it was grey again'],
    ['marcus', 'Print this one. I know a wall.'],
  ],
  [
    ['june', 'What a gentleman'],
    ['luca', 'He charges for portraits. In tuna.'],
    ['mira', 'Marcus, NO.'],
  ],
  [['gwen', 'That is the left side of the moor. The right side is still pretending.']],
];

export const ALLOTMENTS = `
@ 6d 08:30
roz: Good morning, plots! The committee has met. The committee has had cake.
desmond: I vote for more committee
@ 3d 18:05
roz: **Open day on the 20th.** We need three gazebos, one ladder and somebody who can talk to the mayor about beans.
marcus: I have a ladder. I also have opinions on beans.
roz: Just the ladder, Marcus. {😂 desmond farah marcus}
@ 5h
desmond: [photo lunch 13] First tomatoes. They're for looking at.
`;

/** The names and colours of the first topics. The others are called "Plot 1", "Plot 2" and so on. */
export const TOPICS = [
  ['Slugs', 0x6fb9f0],
  ['Tool library', 0xffd67e],
  ['Water and the hose', 0xcb86db],
  ['Seed swap', 0x8eee98],
  ['Open day on the 20th', 0xff93b2],
  ['Lost, found, eaten', 0xfb6f5f],
  ['Compost (serious)', 0xffd67e],
  ['Compost (not serious)', 0x8eee98],
] as const;

export const CHESS = `
@ 31d 19:00
walter: Club evening moved to Wednesdays. The choir needs the room, and the choir is louder.
`;
