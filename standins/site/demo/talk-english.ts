/**
 * Small conversations from which older messages are generated, separated by blank lines. Letters are speakers, and `{B}` is the name of
 * speaker B. Other words in braces are replaced at random from `ENGLISH_SLOTS`.
 */
export const ENGLISH = {
  work: `
A: Morning all. Kettle's on.
B: You're a hero.
C: Two minutes, just parking.

A: Has anyone got the latest drawing of the {part}?
B: Revision {letter}, it's in the project folder.
A: Found it, thanks {B}.

A: The delivery for the {place} moved to {day}.
B: Again? That's the second time.
A: I know. They promised it in writing this time.
B: Then I'll move the scaffolders too.

A: Quick one: is the {part} {size} or is that the old figure?
B: Old figure. We measured {size2} last week.
C: I'll correct the schedule.

A: The planning officer just called about the {place}.
B: Good news or bad news?
A: Good! They only want one more section through the {part}.
B: I can have that by {day}.
A: Perfect.

A: Who has the key to the {place}?
B: It's in the blue box behind the front desk.
A: It isn't…
C: Sorry, it's in my jacket. Back in twenty minutes.

A: Does somebody have a moment to read my letter about the {part}?
B: Send it over.
A: On its way.
B: Two commas and one "therefore" too many. Otherwise very good.

A: Reminder: timesheets by {time}.
B: Done.
C: Done too.
D: Doing it right now, honestly.

A: We got the listed building consent for the {place}!
B: At last!
C: Brilliant news. Well done everybody.
A: Cake in the kitchen at four.

A: I'm at the {place}. The {part} is wetter than it should be.
B: From above or from below?
A: Above, I think. There's a slipped slate right over it.
B: I'll send {C} with the ladder.
C: On my way.

A: Can we move the {day} meeting to {time}?
B: Works for me.
C: Me too.

A: The client asks whether we can finish the {part} before the school holidays.
B: If the glass arrives on time, yes.
A: So that's a "probably".
B: That's a "probably".

A: Found this on site: a newspaper from 1911, folded behind the {part}.
B: What's in it?
A: Weather, ship arrivals and an advert for hair tonic.
C: Please don't throw it away! I'd like to scan it.
A: It's on your desk.

A: Printer on the second floor is jammed again.
B: Open tray 2, pull gently, say something kind.
A: It worked. I skipped the last step.

A: How did the visit to the {place} go?
B: Better than I feared. The walls are sound.
A: And the {part}?
B: Ask me again after a coffee.

A: I've put the photos of the {place} into the folder.
B: Number {n} is lovely.
C: Can I use that one for the newsletter?
A: Of course.

A: Is it me or is the heating off?
B: Not just you.
C: The engineer is on his way. He'll be here at {time}.

A: Who is on site on {day}?
B: Me.
C: Me, but only until {time}.
A: Then I'll join in the afternoon.

A: Ordered {n} square metres of lime plaster for the {place}.
B: Didn't we say {n2}?
A: Spare. You thanked me last time.
B: True.

A: The carpenter can start on the {part} on {day}.
B: Wonderful. Does he have the drawings?
A: He has them and he has opinions.
B: Good ones?
A: Annoyingly good ones.

A: Small win: the {part} fits. First try.
B: Nobody will believe you.
C: I was there. It fits.

A: I'm off on {day}. If anything burns, call {B}.
B: If anything burns, call the fire brigade. Then me.

A: What's the wifi password for guests?
B: It's on the little card by the door.
A: Thanks!

A: The inspector was here. {n} small points, nothing serious.
B: Anything about the {part}?
A: Not a word.
B: I'll take that.

A: Could you look at the numbers for the {place} before {time}?
B: Looking now.
B: Row {n} is counted twice. Fixed it.
A: That explains a lot. Thank you!

A: The tower crane stands still today, too much wind.
B: Then let's do the indoor list.
A: Exactly what I told them.

A: Which white did we choose for the {part}?
B: The warm one.
C: They are all the warm one.
B: The second warmest.

A: The neighbours asked about the noise.
B: Fair. We'll keep the loud work between nine and four.
A: I'll put a note through their doors.

A: I have a spare ticket for the talk on old mortar on {day}. Anyone?
B: You had me at "old mortar".
A: I knew it would be you.

A: Did the sample of the {part} arrive?
B: It did. It's beautiful and it's the wrong size.
A: How wrong?
B: {size} instead of {size2}.

A: Minutes of today's meeting are in the folder.
B: Thanks. One correction: I didn't say "impossible", I said "interesting".
A: Noted.

A: Traffic is dreadful, start without me.
B: We'll save you a chair.
C: And half a biscuit.

A: Can someone let the glaziers in at {time}?
B: I'm here all day.
A: Great, they know your name now.

A: Happy birthday {B}!
C: Happy birthday!!
D: Many happy returns 🎂
B: Thank you all! There are pastries in the kitchen.

A: I need a second pair of eyes on the load for the {part}.
B: Bring it over after lunch.
A: Thank you.
B: You were right, by the way. Just write down why.

A: Lost: one yellow tape measure, sentimental value.
B: Found: one yellow tape measure, on the roof of the {place}.
A: …that's where I left it.

A: The museum wants to borrow the old lift sign.
B: The brass one?
A: Yes, for a year.
B: Lovely idea. I'll pack it.

A: Final answer from the bank: yes.
B: YES?
A: Yes!
C: I'm not crying, it's the plaster dust.

A: Has the invoice from the roofers come in?
B: Came and paid.
A: You're fast.

A: The first visitors come to the {place} on {day}. Please leave your boots by the door.
B: All of them?
A: Even the nice ones.

A: Anybody else hear that noise from the {part}?
B: That's the wind.
C: It's pigeons.
A: It was pigeons.
`,
  friendly: `
A: Are you in today?
B: From {time}.
A: Good, I'll wait with the coffee then.

A: Did you see my note about the {part}?
B: I did. I agree with all of it except the last line.
A: The last line was a joke.
B: Then I agree with all of it.

A: Could you send me the address of the {place} again?
B: Sent. The entrance is round the back.

A: Thanks for today. That could have gone very differently.
B: You did the talking.
A: You did the nodding. It helps.

A: Running five minutes late.
B: No rush, I'm still looking for my shoes.

A: How's the new flat?
B: Empty and wonderful. I own one chair.
A: One chair is a start.

A: I forgot my charger in the meeting room.
B: I have it. Bringing it tomorrow.
A: You're the best.

A: Do you have five minutes for the {part}?
B: For you, six.

A: What was the name of that restaurant by the canal?
B: The one with the terrible chairs?
A: Yes, and the good fish.
B: "Lock Nineteen".

A: Train is cancelled. I'll work from here.
B: Fine. We can call at {time}.
A: Perfect.

A: I think we should tell them about the {part} now, not on {day}.
B: I think so too. Shall I write it?
A: Please. You're kinder than I am.

A: Did the little one sleep?
B: Three hours in a row!
A: That's basically a holiday.

A: Have a good weekend!
B: You too. Don't look at your mails.
A: I won't. (I will.)

A: Can you check whether I locked the workshop?
B: Locked. Light's off too.
A: Thank you, now I can sleep.

A: The {place} looks amazing in this light.
B: Send me a picture next time!
A: Promise.

A: Lunch?
B: Ten minutes.
A: I'll get a table.
`,
  football: `
A: {day}, {time}, usual pitch. Who's in?
B: In.
C: In!
D: Maybe, depends on the babysitter.

A: We're only seven.
B: I can bring my brother.
A: Is he better than you?
B: Everybody is better than me.

A: My legs have filed a complaint.
B: Mine went straight to court.

A: Who took the yellow bibs home?
B: Washing them as we speak.
A: Legend.

A: What a goal, {B}!
B: I was trying to pass.
C: We know.

A: The pitch is frozen. Indoor hall instead?
B: Booked it for {time}.
A: You think of everything.

A: Ball is flat, who has a pump?
B: In my car.

A: Score for the record: {n} to {n2}.
B: It felt closer.
C: It was not closer.
`,
  money: `
A: Invoice {n}4{n2} for the {place} is approved.
B: Paid today.

A: We are {n} percent under budget on the {part}.
B: Don't tell the carpenters.

A: Please send me all receipts by {day}.
B: Even the parking ones?
A: Especially the parking ones.

A: The grant for the {place} came through.
B: The whole sum?
A: The whole sum. First half arrives next month.
B: That changes the plan for the {part}. In a good way.

A: Can we still afford the oak for the {part}?
B: If we do the painting ourselves, yes.
A: I own a brush.

A: Quarterly figures are in the folder, please read page {n}.
B: Read it. Twice. Good news, no?
A: Cautiously good news.

A: The insurance wants photographs of the {part}.
B: I'll take some on {day}.
`,
  books: `
A: I'm on page {n}{n2} and I don't trust the uncle.
B: Nobody trusts the uncle.
C: No spoilers!

A: Next book: something short, please.
B: Seconded.
C: What about the one with the lighthouse?
A: Yes!

A: Finished it last night. I need to talk to somebody about the ending.
B: Tomorrow at lunch. Bring tissues.

A: The library has {n} copies.
B: I'll collect them on {day}.

A: Did anyone else like the translation more than the original?
B: The Ukrainian one is wonderful.
C: I'm reading both side by side. Slowly.
`,
} as const;

/**
 * Keys are the words in braces in `ENGLISH`, and a new word there needs an entry here. Places and
 * parts have no article, because the texts write "the {place}". `n` and `n2` share no value, and
 * neither do `size` and `size2`, so lines that contrast them can't contradict themselves: "Ordered
 * 12 square metres", "Didn't we say 9?". Numbers are strings because some texts join them:
 * `{n}4{n2}` with 12 and 9 gives invoice 1249. None is below 2, since plural nouns follow, as in
 * "{n} copies".
 */
export const ENGLISH_SLOTS: Readonly<Record<string, readonly string[]>> = {
  place: [
    'Mill House',
    'Harbour Library',
    'river station',
    'old post office',
    'theatre',
    'school in Dock Street',
    'chapel',
    'corn exchange',
  ],
  part: [
    'north staircase',
    'roof',
    'sash windows',
    'east wall',
    'main door',
    'cellar',
    'oak floor',
    'lift shaft',
    'stucco ceiling',
    'cast iron columns',
    'gutter',
    'reading room',
  ],
  day: ['Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday'],
  time: ['nine', 'half past nine', 'ten', 'eleven', 'noon', 'two', 'half past two', 'three', 'four'],
  n: ['3', '4', '6', '7', '8', '12', '15'],
  n2: ['2', '5', '9', '14', '18'],
  size: ['2.40 m', '1.18 m', '86 cm', '3.05 m', '41 cm'],
  size2: ['2.46 m', '1.21 m', '84 cm', '3.10 m', '43 cm'],
  letter: ['C', 'D', 'E', 'F', 'G'],
};
