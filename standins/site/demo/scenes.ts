/*
 * Paints varied illustrations from code, one function per scene, in a space 1.5 units wide and 1
 * high. `photograph` and `drawEmblem` create a seeded generator and a picture, run the scene, and
 * let `develop` add grain from the same generator. They differ in pixel size and view, so one seed
 * gives the same composition in both. Random draws happen in a fixed order, so adding, removing or
 * moving one changes what comes after it. Later paint calls cover earlier ones.
 */
import { type Colour, Picture, colour, ellipse, mix, polygon, rectangle, ridge, stroke, within, without } from './picture';
import { type Random, createRandom } from './random';

const [WHITE, BLACK] = [colour('#ffffff'), colour('#14131a')];
/**
 * The width of a scene when its height is 1. `photograph` derives the pixel height from it: 720 /
 * 1.5 = 480.
 */
const WIDE = 1.5;

const lighter = (shade: Colour, share: number) => mix(shade, WHITE, share);
const darker = (shade: Colour, share: number) => mix(shade, BLACK, share);

/**
 * Lays 40 streaks of reflected light from `from` down to the bottom edge, around the given x. It
 * takes two random numbers per streak.
 */
function glitter(picture: Picture, random: Random, x: number, from: number, shade: Colour): void {
  for (let line = 0; line < 40; line++) {
    const y = from + ((1 - from) * (line + 0.5)) / 40;
    // Streaks widen towards the viewer. With `from` at 0.605 the base width grows from about 0.02
    // to almost 0.22, and the random factor scales it by 0.4 to 1.4.
    const width = (0.02 + (y - from) * 0.5) * (0.4 + random.next());
    picture.paint(rectangle(x - width / 2 + (random.next() - 0.5) * 0.08, y, width, 0.006, 0.003), shade, { alpha: 0.5, soft: 0.004 });
  }
}

/**
 * Paints a wall and a regular grid of windows; the mill and the street build their houses with it.
 * It takes random numbers from the scene's own generator, so the number of floors and columns
 * affects what is drawn afterwards.
 */
function hall(
  picture: Picture,
  [left, top, width, height]: readonly [number, number, number, number],
  wall: Colour,
  floors: number,
  columns: number,
  lit: Random,
): void {
  picture.paint(rectangle(left, top, width, height), (_x, y) => mix(lighter(wall, 0.08), darker(wall, 0.25), (y - top) / height));
  const [stepX, stepY] = [width / columns, height / floors];
  for (let floor = 0; floor < floors; floor++)
    for (let column = 0; column < columns; column++) {
      // Centres a window in its cell: a quarter of the width is free on both sides, and 0.22 of
      // the height above and below, as 0.22 + 0.56 + 0.22 = 1.
      const [x, y] = [left + (column + 0.25) * stepX, top + (floor + 0.22) * stepY];
      const [w, h] = [stepX * 0.5, stepY * 0.56];
      // About 35 in 100 windows are lit. A dark one draws a second number for its tint, so the
      // amount of randomness used depends on the outcome.
      const glass = lit.next() < 0.35 ? colour('#ffd98a') : mix(colour('#33465a'), colour('#7fa0b5'), lit.next());
      // The frame is a larger rectangle under the glass and shows as a border of 0.006. The two
      // bars have to follow the glass, or it would hide them.
      picture.paint(rectangle(x - 0.006, y - 0.006, w + 0.012, h + 0.012, 0.004), lighter(wall, 0.35));
      picture.paint(rectangle(x, y, w, h, 0.002), glass);
      picture.paint(rectangle(x + w / 2 - 0.0015, y, 0.003, h), lighter(wall, 0.3));
      picture.paint(rectangle(x, y + h / 2 - 0.0015, w, 0.003), lighter(wall, 0.3));
    }
}

/**
 * A scene gets a new picture and paints in scene units. It must not assume a pixel size or that
 * the whole width is visible.
 */
type Scene = (picture: Picture, random: Random) => void;

/** The scenes of the demo's photos. */
const SCENES = {
  harbour(picture, random) {
    const evening = random
      .pick([
        ['#20355c', '#8a5a83', '#f2a46b'],
        ['#3c6e9f', '#a8cbdc', '#f8e3bf'],
        ['#2a2350', '#b0506b', '#ffb56b'],
      ])
      .map(colour);
    // Repeating the last colour makes the gradient reach it at two thirds of the height and hold
    // it from there down.
    picture.sky(...evening, evening[2]!);
    // Halo, disc and glitter share this x, so the reflection stays below the sun. Its range of 0.4
    // to 1.1 also lies inside the square cut-out of `drawEmblem`.
    const x = 0.4 + random.next() * 0.7;
    picture
      .paint(ellipse(x, 0.52, 0.4), lighter(evening[2]!, 0.3), { alpha: 0.5, soft: 0.5 })
      .paint(ellipse(x, 0.53, 0.055), colour('#fff3d0'), { soft: 0.01 });
    // Comes after the sun, so the far shore hides the lower part of the disc.
    picture.paint(ridge(WIDE, 0.56, 0.03, random.between(1, 99)), darker(evening[1]!, 0.4));
    // The share goes from 0 at the waterline, y 0.6, to 1 at the bottom edge, since 0.4 * 2.5 = 1.
    picture.paint(rectangle(0, 0.6, WIDE, 0.4), (_x, y) =>
      mix(mix(evening[2]!, evening[0]!, 0.35), darker(evening[0]!, 0.4), (y - 0.6) * 2.5),
    );
    glitter(picture, random, x, 0.605, colour('#ffe2ad'));
    // Base positions for three cranes. Each is shifted by up to 0.04, and its mast, arm and cables
    // are placed relative to `foot`, so they move together.
    for (const crane of [0.12, 0.27, 1.28]) {
      const foot = crane + random.next() * 0.04;
      picture.paint(stroke(0.008, [foot, 0.61], [foot, 0.33]), BLACK).paint(stroke(0.006, [foot - 0.05, 0.36], [foot + 0.15, 0.33]), BLACK);
      picture
        .paint(stroke(0.003, [foot, 0.3], [foot + 0.14, 0.33]), BLACK)
        .paint(stroke(0.002, [foot + 0.12, 0.33], [foot + 0.12, 0.48]), BLACK);
    }
    const boat = 0.55 + random.next() * 0.3;
    picture.paint(polygon([boat, 0.72], [boat + 0.26, 0.72], [boat + 0.22, 0.765], [boat + 0.04, 0.765]), colour('#1c2130'));
    picture
      .paint(polygon([boat + 0.12, 0.46], [boat + 0.12, 0.7], [boat + 0.24, 0.7]), colour('#f5efe4'))
      .paint(stroke(0.004, [boat + 0.115, 0.44], [boat + 0.115, 0.72]), BLACK);
  },
  hills(picture, random) {
    const day = random
      .pick([
        ['#6fa8d6', '#dcebf2', '#3c6b52'],
        ['#f0a36c', '#fbe0b8', '#5b4a70'],
        ['#8fb7c9', '#f1f3ee', '#4a7a86'],
      ])
      .map(colour);
    picture.sky(day[0]!, day[1]!, day[1]!).paint(ellipse(1.1, 0.28, 0.07), colour('#fff7dd'), { soft: 0.03 });
    // Six ridges from far to near, each 0.1 lower than the one before. The share of the ground
    // colour rises from 0.3 to 0.95, so distant hills look hazy; the reverse order would bury them
    // under the near ones.
    for (let row = 0; row < 6; row++)
      picture.paint(ridge(WIDE, 0.42 + row * 0.1, 0.075, random.between(1, 999), 1.5), mix(day[1]!, day[2]!, 0.3 + row * 0.13));
    for (let tree = 0; tree < 26; tree++) {
      const [x, y, size] = [random.next() * WIDE, 0.93 + random.next() * 0.07, 0.05 + random.next() * 0.07];
      // Three overlapping triangles make a tree. As `part` grows they sit lower and get wider: the
      // half width goes from 0.2 to 0.42 of the size.
      for (const part of [0, 0.3, 0.55])
        picture.paint(
          polygon(
            [x, y - size * (1.6 - part)],
            [x - size * (0.2 + part * 0.4), y - size * (0.9 - part)],
            [x + size * (0.2 + part * 0.4), y - size * (0.9 - part)],
          ),
          darker(day[2]!, 0.45),
        );
    }
  },
  mill(picture, random) {
    picture.sky(colour('#88b5d3'), colour('#e3eef0'), colour('#e3eef0'));
    for (let cloud = 0; cloud < 5; cloud++)
      picture.paint(ellipse(random.next() * WIDE, 0.1 + random.next() * 0.2, 0.16, 0.03), WHITE, { alpha: 0.7, soft: 0.06 });
    picture.paint(ridge(WIDE, 0.62, 0.03, 8), colour('#6f9470'));
    const brick = colour(random.pick(['#a9573f', '#b0684a', '#94503f']));
    hall(picture, [0.34, 0.3, 0.62, 0.44], brick, 4, 8, random);
    // Starts at x 0.96, where the main building ends (0.34 + 0.62), and shares its base line at
    // 0.74. Change the two calls together.
    hall(picture, [0.96, 0.46, 0.3, 0.28], darker(brick, 0.12), 2, 4, random);
    picture
      .paint(polygon([0.31, 0.305], [0.99, 0.305], [0.9, 0.19], [0.4, 0.19]), colour('#4a4f5c'))
      .paint(polygon([0.95, 0.465], [1.28, 0.465], [1.21, 0.4], [0.98, 0.4]), colour('#565b68'));
    // Painted after the roofs, so it stands in front of the slope it overlaps.
    picture.paint(rectangle(0.8, 0.08, 0.045, 0.14), darker(brick, 0.2));
    picture.paint(rectangle(0, 0.74, WIDE, 0.26), (_x, y) => mix(colour('#8fb2b8'), colour('#38565f'), (y - 0.74) * 4));
    for (let wave = 0; wave < 60; wave++)
      picture.paint(
        rectangle(random.next() * WIDE, 0.76 + random.next() * 0.23, 0.1 + random.next() * 0.1, 0.004, 0.002),
        colour('#d8e8e6'),
        { alpha: 0.3 },
      );
    // Follows the water, so the wheel's lower part lies over the surface. The rim lies between
    // radius 0.112 and 0.13.
    picture.paint(without(ellipse(0.31, 0.69, 0.13), ellipse(0.31, 0.69, 0.112)), colour('#4b382b'));
    for (let spoke = 0; spoke < 6; spoke++) {
      // Each stroke crosses the full diameter, so six angles over half a turn look like twelve
      // spokes. Their ends at radius 0.12 disappear into the rim.
      const turn = (spoke / 6) * Math.PI + random.next() * 0.05;
      const [dx, dy] = [Math.cos(turn) * 0.12, Math.sin(turn) * 0.12];
      picture.paint(stroke(0.009, [0.31 - dx, 0.69 - dy], [0.31 + dx, 0.69 + dy]), colour('#5a4433'));
    }
  },
  stairs(picture, random) {
    const stone = colour(random.pick(['#d8c9b2', '#c8c6c0', '#cdb9a0']));
    picture.sky(darker(stone, 0.75), darker(stone, 0.55));
    const [cx, cy] = [0.75, 0.47];
    for (let step = 0; step < 64; step++) {
      // Each step turns by 0.245 radians, so 64 steps make about two and a half turns.
      const [turn, next] = [step * 0.245, (step + 1) * 0.245];
      // The radius shrinks steadily from 0.98 and is still 0.0712 after the last step. More steps
      // need a smaller decrement, or the radius becomes negative.
      const [size, smaller] = [0.98 - step * 0.0142, 0.98 - (step + 1) * 0.0142];
      const at = (angle: number, radius: number) => [cx + Math.cos(angle) * radius, cy + Math.sin(angle) * radius * 0.93] as const;
      // Brightness follows the angle, as if light came from one side. The factor with `step` below
      // raises it from 0.5 to about 0.99 towards the centre.
      const light = 0.5 + 0.5 * Math.cos(turn + 0.9);
      // Extending the far side by 0.01 radians makes neighbouring steps overlap, which hides gaps
      // between them.
      picture.paint(
        polygon(at(turn, size), at(next + 0.01, smaller), at(next + 0.01, smaller * 0.7), at(turn, size * 0.7)),
        mix(darker(stone, 0.55), lighter(stone, 0.25), light * (0.5 + step / 128)),
      );
      picture.paint(stroke(0.004, at(turn, size), at(turn, size * 0.7)), darker(stone, 0.5), { alpha: 0.8 });
      picture.paint(stroke(0.011, at(turn, size * 0.69), at(next, smaller * 0.69)), colour('#5b3425'));
    }
    picture.paint(ellipse(cx, cy, 0.055), colour('#fff6dc'), { soft: 0.05 });
  },
  roof(picture, random) {
    picture.sky(colour('#4f86b5'), colour('#bcd9e6'));
    const wood = colour(random.pick(['#a8743f', '#b98950', '#8f6238']));
    picture.paint(polygon([0, 1], [0, 0.72], [0.75, 0.12], [WIDE, 0.72], [WIDE, 1]), darker(wood, 0.72), { alpha: 0.75 });
    for (let beam = 0; beam < 12; beam++) {
      const x = 0.02 + beam * 0.132;
      // Spreads the lower ends to 1.35 times their distance from the middle, while the upper ends
      // shrink to a tenth of it. That gives the beams their perspective; those that leave the
      // picture are clipped by `paint`.
      const foot = 0.75 + (x - 0.75) * 1.35;
      picture
        .paint(stroke(0.024, [0.75 + (x - 0.75) * 0.1, 0.14], [foot, 1.02]), darker(wood, 0.35))
        .paint(stroke(0.014, [0.746 + (x - 0.75) * 0.1, 0.14], [foot - 0.005, 1.02]), lighter(wood, random.next() * 0.2));
    }
    // The half width is 1.1 times y, so the crossbeams get longer further down: at 0.42 one runs
    // from 0.288 to 1.212.
    for (const y of [0.42, 0.68, 0.93])
      picture.paint(rectangle(0.75 - y * 1.1, y, y * 2.2, 0.028), (x) => mix(lighter(wood, 0.15), darker(wood, 0.3), Math.abs(x - 0.6)));
    picture.paint(stroke(0.04, [0, 0.74], [0.75, 0.12], [WIDE, 0.74]), lighter(wood, 0.1));
  },
  plan(picture, random) {
    picture.sky(colour('#1f4e8c'), colour('#1a437a'));
    const line = colour('#dbe9fb');
    // 31 lines spaced 0.05 apart reach exactly 1.5, the full width. The horizontal ones beyond y 1
    // fall outside the picture and leave no trace.
    for (let at = 0; at < 31; at++)
      picture
        .paint(stroke(0.001, [at * 0.05, 0], [at * 0.05, 1]), line, { alpha: 0.14 })
        .paint(stroke(0.001, [0, at * 0.05], [WIDE, at * 0.05]), line, { alpha: 0.14 });
    // Draws walls without filling the room: the same rectangle, inset by 0.009 on every side, is
    // cut out.
    const room = (x: number, y: number, w: number, h: number) =>
      picture.paint(without(rectangle(x, y, w, h), rectangle(x + 0.009, y + 0.009, w - 0.018, h - 0.018)), line);
    // The inner walls, the doors and the middle tick of the dimension line all use these two
    // numbers, so they shift together between variants.
    const [splitX, splitY] = [0.55 + random.next() * 0.25, 0.4 + random.next() * 0.15];
    room(0.2, 0.15, 1.1, 0.65);
    room(0.2, 0.15, splitX - 0.2, splitY - 0.15);
    room(splitX, 0.15, 1.3 - splitX, splitY - 0.1);
    room(0.2, splitY, (splitX - 0.2) / 2 + 0.05, 0.8 - splitY);
    for (const [x, y] of [
      [splitX - 0.12, splitY],
      [splitX, 0.25],
      [1.05, splitY + 0.05],
    ] as const) {
      // Paints over a piece of wall in a background tone to open the doorway. It must come after
      // the rooms and before the arc.
      picture.paint(rectangle(x, y - 0.006, 0.09, 0.02), colour('#1d4983'));
      // A thin ring, clipped to the square at its lower right, leaves a quarter circle for the
      // swing of the door.
      picture.paint(within(without(ellipse(x, y, 0.09), ellipse(x, y, 0.086)), rectangle(x, y, 0.1, 0.1)), line, { alpha: 0.8 });
    }
    picture.paint(stroke(0.002, [0.2, 0.88], [1.3, 0.88]), line).paint(stroke(0.002, [0.1, 0.15], [0.1, 0.8]), line);
    for (const x of [0.2, splitX, 1.3]) picture.paint(stroke(0.003, [x - 0.012, 0.892], [x + 0.012, 0.868]), line);
  },
  lunch(picture, random) {
    const table = colour(random.pick(['#b98d5e', '#8d6b4c', '#d9cbb8']));
    picture.sky(lighter(table, 0.1), darker(table, 0.15));
    for (let board = 1; board < 7; board++)
      picture.paint(stroke(0.003, [0, board * 0.15], [WIDE, board * 0.15 + 0.01]), darker(table, 0.4), { alpha: 0.5 });
    const soup = colour(random.pick(['#a3202f', '#e2953a', '#7d9a4a']));
    picture
      .paint(ellipse(0.77, 0.55, 0.41), BLACK, { alpha: 0.35, soft: 0.06 })
      .paint(ellipse(0.75, 0.52, 0.4), colour('#f4f1ea'))
      .paint(ellipse(0.75, 0.52, 0.31), colour('#dcd6ca'));
    // Measures from a point up and left of the bowl's centre, which puts the highlight there. The
    // largest share is about 0.81, so `mix` needs no clamp.
    picture.paint(ellipse(0.75, 0.52, 0.295), (x, y) => mix(lighter(soup, 0.15), darker(soup, 0.3), Math.hypot(x - 0.65, y - 0.4) * 1.8));
    for (let bit = 0; bit < 34; bit++) {
      // The square root spreads the bits evenly over the disc; a plain random radius would crowd
      // them in the middle. At most 0.26 away and 0.024 wide, they stay inside the soup's radius
      // of 0.295.
      const [turn, away] = [random.next() * 7, Math.sqrt(random.next()) * 0.26];
      const [x, y] = [0.75 + Math.cos(turn) * away, 0.52 + Math.sin(turn) * away];
      picture.paint(
        ellipse(x, y, 0.012 + random.next() * 0.012, 0.01),
        random.pick([lighter(soup, 0.35), colour('#4f8a3c'), colour('#e9b660')]),
        { alpha: 0.85 },
      );
    }
    picture
      .paint(ellipse(0.72, 0.49, 0.075, 0.06), colour('#fffdf6'), { soft: 0.02 })
      .paint(ellipse(0.7, 0.475, 0.03, 0.018), colour('#5d9b45'));
    picture.paint(ellipse(1.36, 0.3, 0.03, 0.055), colour('#c9ccd1')).paint(stroke(0.016, [1.36, 0.34], [1.35, 0.86]), colour('#b9bcc2'));
    picture.paint(ellipse(0.12, 0.2, 0.19, 0.13), colour('#8b5a2b')).paint(ellipse(0.12, 0.19, 0.17, 0.11), colour('#d9a866'));
  },
  pitch(picture, random) {
    // The repeated last colour keeps the lower third of the sky even; the grass later covers most
    // of it.
    picture.sky(colour('#16233f'), colour('#3b4f78'), colour('#d98c62'), colour('#d98c62'));
    picture.paint(ridge(WIDE, 0.44, 0.03, random.between(1, 99), 2), colour('#1c2533'));
    for (const x of [0.15, 1.35]) {
      picture.paint(ellipse(x, 0.13, 0.3), colour('#fff4cf'), { alpha: 0.45, soft: 0.35 }).paint(stroke(0.01, [x, 0.13], [x, 0.5]), BLACK);
      picture.paint(rectangle(x - 0.05, 0.1, 0.1, 0.05), colour('#fffbe8'));
    }
    // Bands are 0.066 high but 0.065 apart, so they overlap slightly and no seam shows. Eight of
    // them reach from 0.48 to the bottom.
    for (let band = 0; band < 8; band++)
      picture.paint(rectangle(0, 0.48 + band * 0.065, WIDE, 0.066), colour(band % 2 ? '#3f8a47' : '#367c3f'));
    picture
      .paint(stroke(0.007, [0, 0.6], [WIDE, 0.6]), WHITE, { alpha: 0.8 })
      .paint(without(ellipse(0.75, 0.79, 0.34, 0.11), ellipse(0.75, 0.79, 0.333, 0.1035)), WHITE, { alpha: 0.8 });
    picture.paint(stroke(0.009, [0.6, 0.53], [0.6, 0.43], [0.9, 0.43], [0.9, 0.53]), WHITE);
    for (let player = 0; player < 9; player++) {
      const [x, y] = [0.15 + random.next() * 1.2, 0.6 + random.next() * 0.25];
      // Players lower in the picture count as nearer: the size grows from 0.05 at y 0.6 to 0.085
      // at y 0.85. Every part of the figure scales with it.
      const size = 0.05 + (y - 0.6) * 0.14;
      picture.paint(ellipse(x + size * 0.3, y + size * 1.05, size * 0.6, size * 0.12), BLACK, { alpha: 0.3, soft: 0.01 });
      picture.paint(stroke(size * 0.2, [x - size * 0.12, y + size], [x, y + size * 0.4], [x + size * 0.2, y + size]), colour('#23262e'));
      picture
        .paint(rectangle(x - size * 0.22, y - size * 0.2, size * 0.44, size * 0.7, size * 0.12), colour(player % 2 ? '#e0483c' : '#f2d544'))
        .paint(ellipse(x, y - size * 0.4, size * 0.18), colour('#d9a27c'));
    }
    picture.paint(ellipse(0.82, 0.9, 0.017), WHITE);
  },
  books(picture, random) {
    picture.sky(colour('#4b3324'), colour('#3a271c'));
    for (const shelf of [0.03, 0.36, 0.69]) {
      // The header has no step because each book has its own width; the last line of the body
      // moves x on. Widths are at least 0.022, so the loop ends.
      for (let x = 0.02; x < WIDE - 0.03;) {
        // Heights stay below 0.275. As books stand at `shelf` + 0.28, even the tallest starts
        // below the top of its compartment.
        const [width, height] = [0.022 + random.next() * 0.035, 0.2 + random.next() * 0.075];
        const cover = colour(
          random.pick(['#8c2f39', '#2f5d62', '#d9a441', '#39507a', '#e8dfca', '#5b7553', '#a65a3a', '#3b3a4f', '#c8846a']),
        );
        // Runs the gradient across the spine, from light on the left to dark on the right, which
        // makes it look rounded.
        picture.paint(rectangle(x, shelf + 0.28 - height, width, height, 0.004), (px) =>
          mix(lighter(cover, 0.12), darker(cover, 0.35), (px - x) / width),
        );
        picture.paint(rectangle(x + width * 0.2, shelf + 0.31 - height, width * 0.6, 0.012), lighter(cover, 0.55), { alpha: 0.8 });
        x += width + 0.002;
      }
      // The board follows its row of books and gives them a clean lower edge; the blurred strip
      // below it is its shadow.
      picture
        .paint(rectangle(0, shelf + 0.28, WIDE, 0.035), colour('#8a5f3d'))
        .paint(rectangle(0, shelf + 0.312, WIDE, 0.02), BLACK, { alpha: 0.4, soft: 0.02 });
    }
  },
  cat(picture, random) {
    picture.sky(colour('#a9cbe0'), colour('#e9f0ea'));
    picture.paint(ridge(WIDE, 0.6, 0.06, random.between(1, 99)), colour('#8fb08a'));
    for (const x of [0, 0.735, 1.47]) picture.paint(rectangle(x, 0, 0.03, 0.8), colour('#f7f4ee'));
    picture.paint(rectangle(0, 0.78, WIDE, 0.22), (_x, y) => mix(colour('#fbf8f2'), colour('#cfc6b8'), (y - 0.78) * 4.5));
    const fur = colour(random.pick(['#3a3436', '#c9803f', '#8d8a88']));
    // One shading for tail, body, ears and head, based on the position in the scene, so the parts
    // merge without visible joins. The clamp matters because `mix` would otherwise overshoot
    // towards the lower right.
    const tone = (x: number, y: number) =>
      mix(lighter(fur, 0.14), darker(fur, 0.3), Math.min(1, Math.max(0, (x - 0.8) * 1.4 + (y - 0.4) * 0.7)));
    picture.paint(ellipse(0.98, 0.86, 0.3, 0.03), BLACK, { alpha: 0.25, soft: 0.04 });
    picture.paint(stroke(0.05, [1.12, 0.83], [1.27, 0.84], [1.34, 0.78], [1.32, 0.7]), tone).paint(ellipse(0.97, 0.66, 0.17, 0.21), tone);
    picture
      .paint(polygon([0.82, 0.4], [0.83, 0.22], [0.93, 0.31]), tone)
      .paint(polygon([1.12, 0.4], [1.11, 0.22], [1.01, 0.31]), tone)
      .paint(ellipse(0.97, 0.41, 0.155, 0.132), tone);
    for (const x of [0.905, 1.035])
      picture.paint(ellipse(x, 0.4, 0.025, 0.022), colour('#d7c84e')).paint(ellipse(x, 0.4, 0.007, 0.019), BLACK);
    picture.paint(polygon([0.955, 0.445], [0.985, 0.445], [0.97, 0.462]), colour('#d98a86'));
    // Mirrors the whiskers around x 0.97, the middle of the head, with two on each side.
    for (const side of [-1, 1])
      for (const y of [0.455, 0.47])
        picture.paint(stroke(0.003, [0.97 + side * 0.04, 0.46], [0.97 + side * 0.2, y]), WHITE, { alpha: 0.7 });
    for (const x of [0.91, 1.03]) picture.paint(ellipse(x, 0.85, 0.05, 0.026), lighter(fur, 0.2));
  },
  street(picture, random) {
    const dusk = random
      .pick([
        ['#2a3a5e', '#8791b4'],
        ['#9fb6c6', '#e8edf0'],
      ])
      .map(colour);
    picture.sky(dusk[0]!, dusk[1]!);
    const walls = ['#d9b27c', '#c98f7a', '#a9b59a', '#e0cfa9', '#b7a3b5'].map(colour);
    // The row starts left of the picture and continues until x passes the right edge, so there is
    // no gap at either end. The number of houses varies with their widths.
    for (let house = 0, x = -0.05; x < WIDE; house++) {
      const [width, top] = [0.28 + random.next() * 0.1, 0.2 + random.next() * 0.13];
      // Cycles through the five wall colours and tints each with 22 percent of the upper sky, so
      // the houses match the time of day.
      const wall = mix(walls[house % 5]!, dusk[0]!, 0.22);
      // The height 0.8 - `top` puts every house on the same ground line, however tall it is.
      hall(picture, [x, top, width, 0.8 - top], wall, 4, 4, random);
      picture.paint(
        polygon([x - 0.01, top], [x + width + 0.01, top], [x + width - 0.04, top - 0.08], [x + 0.04, top - 0.08]),
        colour('#eef2f6'),
      );
      x += width;
    }
    picture.paint(rectangle(0, 0.8, WIDE, 0.2), (_x, y) => mix(colour('#f4f7fa'), colour('#b9c6d6'), (y - 0.8) * 5));
    for (const x of [0.25, 0.8, 1.32])
      picture
        .paint(stroke(0.01, [x, 0.86], [x, 0.52]), BLACK)
        .paint(ellipse(x, 0.5, 0.12), colour('#ffe0a0'), { alpha: 0.5, soft: 0.13 })
        .paint(ellipse(x, 0.5, 0.02), colour('#fff6d8'));
    // Comes last so that snow falls in front of houses and lamps.
    for (let flake = 0; flake < 260; flake++)
      picture.paint(ellipse(random.next() * WIDE, random.next(), 0.002 + random.next() * 0.004), WHITE, { alpha: 0.85, soft: 0.003 });
  },
  paint(picture, random) {
    picture.sky(colour('#ece6da'), colour('#d6cdbd'));
    const tones = random
      .pick([
        ['#2f5d62', '#5e8b7e', '#a7c4bc', '#dfeeea'],
        ['#8c2f39', '#b23a48', '#fcb9b2', '#fed0bb'],
        ['#39507a', '#6f8ab7', '#b9c9e3', '#e9dcc3'],
      ])
      .map(colour);
    for (const [at, tone] of tones.entries()) {
      const x = 0.1 + at * 0.34;
      picture.paint(rectangle(x + 0.01, 0.13, 0.28, 0.6, 0.012), BLACK, { alpha: 0.25, soft: 0.03 });
      // Twelve strips, 0.028 wide and 0.023 apart, overlap like brush strokes. Each has its own
      // top, length and tone, which gives the swatch ragged ends.
      for (let pass = 0; pass < 12; pass++)
        picture.paint(
          rectangle(x + pass * 0.023, 0.11 + random.next() * 0.02, 0.028, 0.58 + random.next() * 0.04, 0.01),
          mix(lighter(tone, 0.06), darker(tone, 0.08), random.next()),
        );
    }
    picture
      .paint(rectangle(0.55, 0.84, 0.5, 0.05, 0.02), colour('#a8743f'))
      .paint(rectangle(0.4, 0.82, 0.17, 0.09, 0.01), colour('#8f959c'))
      .paint(rectangle(0.27, 0.815, 0.14, 0.1, 0.02), tones[1]!);
  },
} satisfies Record<string, Scene>;

/**
 * Derived from the keys of `SCENES`: `satisfies` checks the functions without widening the keys to
 * string, so a new scene becomes a valid name by itself.
 */
export type SceneName = keyof typeof SCENES;

/** Draws a photo of a scene. Each seed gives another variant. */
export function photograph(scene: SceneName, seed: number, width = 720): Picture {
  const random = createRandom(seed + 17);
  const picture = new Picture(width, Math.round(width / WIDE));
  SCENES[scene](picture, random);
  // The grain continues with the generator the scene has used, so it also depends on how many
  // numbers the scene took.
  return picture.develop(random);
}

/** The middle of a scene, for the picture of a group. */
export function drawEmblem(scene: SceneName, seed: number, size = 512): Picture {
  const random = createRandom(seed + 17);
  // A square window on the scene, from x 0.32 to 1.18 and y 0.06 to 0.92. Whatever a scene places
  // outside it is missing from the emblem.
  const picture = new Picture(size, size, { left: 0.32, top: 0.06, scale: 0.86 });
  SCENES[scene](picture, random);
  return picture.develop(random);
}

export const emblem = (scene: SceneName, seed: number): Uint8Array => drawEmblem(scene, seed).jpeg(80);
