a1 90 ada main: Write down what nobody else should read yet
a2 41 ben main: Add the places
a3 9 ada main: Plan the next walk
b1 2 ben packing<a3: Start a packing list

=== README.md a1
# Field notes

For Ada and Ben. Not secret, just not finished.

a2| - [Places](places.md)
a3| - [The next walk](walk.md)
b1| - [Packing](packing.md)

=== places.md a2
| where | why |
| --- | --- |
| The old quarry | Bee orchids, in June |
| Behind the mill | An owl that doesn't mind us |

=== walk.md a3
Start at the mill, back before the rain. Bring the good lens.

=== packing.md b1
- [ ] The good lens
- [x] Sandwiches
