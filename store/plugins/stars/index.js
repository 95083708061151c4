OstrelMods.register('stars', () => ({
  fold() {
    const star = document.createElement('span');
    star.textContent = '★';
    return star;
  },
}));
