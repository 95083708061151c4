OstrelMods.register('stars', () => {
  /** A point of the star, half of it in the shade. */
  const point = (angle) =>
    `<g transform="rotate(${angle} 12 12)"><path d="M12 12V3L9 8z"/><path d="M12 12V3l3 5z"/></g>`;
  const star = `<svg viewBox="0 0 24 24" aria-hidden="true">${[0, 72, 144, 216, 288].map(point).join('')}</svg>`;

  /** Folds a star. The same number always gives the same colour of paper. */
  function fold(number) {
    const paper = document.createElement('span');
    paper.className = 'paper-star';
    paper.style.setProperty('--hue', number % 360);
    paper.innerHTML = star;
    return paper;
  }

  // Plug-ins with "stars" in their manifest's `after` get this from `host.require('stars').api`.
  return { fold };
});
